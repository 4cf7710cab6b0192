/** The live words' entry. */
import { buildLiveWords } from "./live-words.ts";

document.body.append(buildLiveWords());
