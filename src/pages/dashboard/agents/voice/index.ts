/**
 * All that Wren can see and do in the Agents view. Each member runs what the matching click runs, so a spoken request
 * behaves like the click. It is read when a talk first needs it.
 */
import { viewHasStarted } from "../model/chats/chat-list-loading.ts";
import {
  closeChat,
  closeOtherChats,
  closeSplit,
  copyChat,
  deleteChat,
  forkChat,
  newChat,
  openChat,
  reopenChat,
  sendBehind,
  sendToChat,
  sideBySide,
  stopChat,
} from "./chats.ts";
import { models, setModel } from "./models.ts";
import { envAsk, envList, envScope, envSet, notes, setNotes } from "./notes-and-variables.ts";
import { goToPlace, places, projects } from "./places.ts";
import { podcastOpen, podcastTab, radioLow } from "./podcast.ts";
import { artifacts, browserDo, openFile, preview, previewDo, showArtifacts } from "./preview.ts";
import {
  chatName,
  chatPlace,
  listChats,
  readChat,
  runningChats,
  screenChatId,
  tabOpen,
} from "./reading-chats.ts";
import { terminalDo, terminalIsBusy, terminals } from "./terminals.ts";
import { wrenChat, wrenChatId } from "./wren-chat.ts";

export type { HostPreview } from "./preview.ts";
export type { HostTerminal } from "./terminals.ts";
export type VoiceHost = typeof tamselVoiceHost;

export const tamselVoiceHost = {
  listChats,
  runningChats,
  readChat,
  screenChatId,
  chatName,
  chatPlace,
  tabOpen,
  openChat,
  sendToChat,
  sendBehind,
  stopChat,
  closeChat,
  closeOtherChats,
  deleteChat,
  reopenChat,
  newChat,
  forkChat,
  sideBySide,
  closeSplit,
  copyChat,
  wrenChat,
  wrenChatId,
  projects,
  places,
  goToPlace,
  models,
  setModel,
  preview,
  previewDo,
  browserDo,
  openFile,
  artifacts,
  showArtifacts,
  terminals,
  terminalDo,
  terminalIsBusy,
  notes,
  setNotes,
  envScope,
  envList,
  envSet,
  envAsk,
  podcastTab,
  podcastOpen,
  radioLow,
};

/** Null until the chats have been read. */
export function voiceHost(): VoiceHost | null {
  return viewHasStarted() ? tamselVoiceHost : null;
}
