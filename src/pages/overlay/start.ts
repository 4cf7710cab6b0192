/** The dictation pill's entry. */
import { buildPill } from "./pill.ts";

document.body.append(buildPill());
