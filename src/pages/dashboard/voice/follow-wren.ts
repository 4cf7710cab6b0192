/** Brings Wren's orb into the page once its start is over, and for nobody whose account hasn't got it. */

import { afterStart } from "../../shared/after-start.ts";
import { agentsHome } from "../agents/when-there.ts";

export async function followWren(): Promise<void> {
  const { zpDash } = window;
  let isOpen = false;

  async function openWhenOn(): Promise<void> {
    const features = await zpDash.getAppFeatures().catch(() => null);
    const place = document.getElementById("agentWorkspace");
    if (isOpen || !features?.wren || !place) return;
    isOpen = true;
    const { openWren } = await import("./wren.ts");
    await openWren(place);
  }

  await Promise.all([afterStart(), agentsHome]);
  zpDash.onAppFeaturesChanged(() => void openWhenOn());
  await openWhenOn();
}
