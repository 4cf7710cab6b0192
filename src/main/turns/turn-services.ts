import type { ChatNews } from "../../common/contract/records/chat-event.ts";
import type { AgentProfile, LoginMove } from "../../common/contract/records/clis.ts";
import type { Analytics } from "../base/analytics.ts";
import type { Clock } from "../base/clock.ts";
import type { Log, ReportError } from "../base/reporting.ts";
import type { ChatStore, Chats } from "../chats/index.ts";
import type { AgentModels } from "../clis/catalog/index.ts";
import type { AgentShell } from "../clis/launch/index.ts";
import type { ProfileStore } from "../clis/logins/index.ts";
import type { EnvStore } from "../clis/variables/index.ts";
import type { Git, OwnFolders } from "../projects/index.ts";
import type { ChatEngine } from "./launch/chat-agent.ts";
import type { FolderSettings } from "./launch/folder-settings.ts";
import type { Participants } from "./participant-runner.ts";
import type { ChatPasses } from "./running/chat-passes.ts";
import type { ChatRuntimes } from "./running/chat-runtimes.ts";
import type { WorkRecord } from "./running/work-record.ts";

export type TurnSwitch = "agentModePicker" | "agentApprovalPicker" | "agentBackupModel";

/** What the parts of a turn share. */
export interface TurnServices {
  chats: ChatStore & Pick<Chats, "readPaste">;
  engine: ChatEngine;
  models: AgentModels;
  profiles: ProfileStore;
  shell: Pick<AgentShell, "warmLoginPath" | "home" | "runEnv" | "isChosenByFolder">;
  variables: Pick<EnvStore, "resolve" | "unlock" | "secretValues" | "moveRepoPath" | "forget">;
  folders: Pick<OwnFolders, "has">;
  git: Pick<Git, "namesPrograms" | "repositoriesLastFound">;
  folderSettings: FolderSettings;
  clock: Clock;
  log: Log;
  analytics: Analytics;
  reportError: ReportError;
  isOn(name: TurnSwitch): boolean;
  /** Whether the user has said yes in a terminal to an agent's own question about the folder. */
  isTrustedInTerminal(folder: string): boolean;
  /** The address a login is signed in as; may be empty. */
  accountOf(login: AgentProfile): string;
  /** The one way a chat's live state leaves the main process. */
  sendChatEvent(chatId: string, news: ChatNews): void;
  onLoginMoved(move: LoginMove): void;
  runtimes: ChatRuntimes;
  passes: ChatPasses;
  work: WorkRecord;
  participants: Participants;
}
