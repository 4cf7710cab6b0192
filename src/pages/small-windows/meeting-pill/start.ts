/** The entry of the card that offers to take notes. */
import { buildCallCard } from "./call-card.ts";

document.body.append(buildCallCard());
