/** The notice card's entry. */
import { buildNoticeCard } from "./notice-card.ts";

document.body.append(buildNoticeCard());
