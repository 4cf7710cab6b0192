/**
 * All that the dashboard's other screens take from the Agents view. Wren's hands in it are `voice/`, and what the page's
 * start may read of it is `when-there.ts`.
 */
export { askNewWorkspace, askWorkspaceName } from "./dialogs/workspace-name.ts";
export { listFolderOfChat } from "./model/actions/unlisted-folders.ts";
export { fillOnce } from "./model/controls.ts";
export { showScreen } from "./model/other-screens.ts";
export { ownState } from "./model/own-state.ts";
export { projectNamesIn } from "./model/projects/shown-projects.ts";
export { workspaceLetter } from "./model/projects/workspace-rules.ts";
export type { Workspace } from "./model/projects/workspace-store.ts";
export { redraw } from "./model/redraw.ts";
export { currentApprovalLevel } from "./model/settings/composer-settings.ts";
export { chooseAccounts } from "./model/settings/connectors.ts";
export { loadModelCatalog } from "./model/settings/model-catalog.ts";
export { choiceFor, runnableChoices } from "./model/settings/model-choices.ts";
export { usualCoderId } from "./model/settings/new-chat-defaults.ts";
export { state } from "./model/state.ts";
export { texts } from "./model/stored-values.ts";
export { tamselAgentsHome } from "./shell/home-hook.ts";
export { checkbox } from "./sidebar/sheets/sheet-parts.ts";
export { allowOnceRead } from "./turns/approval/approval-answer.ts";
export { approvalDetail, spokenApproval } from "./turns/approval/approval-detail.ts";
export { KeptRows, placeRows } from "./turns/kept-rows.ts";
