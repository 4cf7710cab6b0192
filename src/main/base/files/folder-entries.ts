import { readdirSync } from "node:fs";
import { attempt } from "../thrown.ts";

/** None when the folder is missing or can't be read. */
export const namesIn = (folder: string) => attempt(() => readdirSync(folder)) ?? [];

/** The same with their kinds. */
export const entriesIn = (folder: string) =>
  attempt(() => readdirSync(folder, { withFileTypes: true })) ?? [];
