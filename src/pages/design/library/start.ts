import { installDesign } from "../ui.ts";
import { openLibrary } from "./library.ts";

installDesign(window);
Object.assign(window, { __library: openLibrary(document.body) });
