/** The dictation pill's entry. */
import { followMicrophone } from "../../shared/microphone.ts";
import { buildPill } from "./pill.ts";

document.body.append(buildPill());
followMicrophone();
