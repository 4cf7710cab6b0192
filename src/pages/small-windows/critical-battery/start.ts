/** The battery warning's entry. */
import { buildBatteryWarning } from "./battery-warning.ts";

document.body.append(buildBatteryWarning());
