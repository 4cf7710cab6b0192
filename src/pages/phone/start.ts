/** The page that a browser opens to use the shared agents. It is no page of the app: it has no bridge, only requests. */
import { openPhonePage } from "./phone-page.ts";

openPhonePage(document.body);
