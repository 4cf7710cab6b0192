/** The dictation card's entry. */
import { buildCardPage } from "./card-page.ts";

document.body.append(buildCardPage());
