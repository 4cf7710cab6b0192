/** The popover's entry. */
import { migrateLocalStore } from "../../shared/local-store-migration.ts";
import { buildPopover } from "./popover.ts";

migrateLocalStore(window.localStorage, console.info);
document.body.append(buildPopover());
