/** The onboarding page's entry. */
import { installDesign } from "../design/ui.ts";
import { startOnboarding } from "./onboarding.ts";

installDesign(window);
void startOnboarding();
