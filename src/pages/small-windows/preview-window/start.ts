/** The entry of the page in a tab's own window, and in a sign-in window. */
import { installDesign } from "../../design/ui.ts";
import { startPreviewWindow } from "./preview-window.ts";

installDesign(window);
void startPreviewWindow(document.body);
