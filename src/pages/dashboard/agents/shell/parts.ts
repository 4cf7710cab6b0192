/**
 * Everything that the Agents view is made of. Parts are started, told of events and drawn in this order, and those of
 * one slot stand in it.
 */

import { crumb } from "../bar/crumb.ts";
import { windowButtons } from "../bar/window-buttons.ts";
import { accessLine } from "../composer/access-line.ts";
import { composer } from "../composer/composer.ts";
import { dictateButton } from "../composer/composer-dictation.ts";
import { attachments } from "../composer/files/attachments.ts";
import { approvalButton, modeButton } from "../composer/mode-controls.ts";
import { modelChips } from "../composer/models/model-chips.ts";
import { chatNotices } from "../composer/notices.ts";
import { rowWords } from "../composer/row-words.ts";
import { sendButton } from "../composer/send-button.ts";
import { sendNotices } from "../composer/send-notices.ts";
import { skillPicker } from "../composer/skills/slash.ts";
import { suggestedReplies } from "../composer/suggestions.ts";
import { conversation } from "../conversation/conversation.ts";
import { firstWelcome } from "../conversation/empty/welcome.ts";
import { landmarks } from "../conversation/landmarks/landmarks.ts";
import { queuedMessages } from "../conversation/queue-rows.ts";
import { readerMouse } from "../conversation/reader-mouse.ts";
import { chatScrolling } from "../conversation/scrolling/chat-scrolling.ts";
import { spokenNews } from "../conversation/spoken-news.ts";
import { workingTicker } from "../conversation/streaming/working-line.ts";
import { helperView } from "../helpers/parts.ts";
import { helperList } from "../jobs/helper-list.ts";
import { tasksButton } from "../jobs/tasks-button.ts";
import type { PanePart, ViewPart } from "../model/view-part.ts";
import { bell } from "../notifications/bell.ts";
import { artifactsTab, changesTab } from "../outputs/parts.ts";
import { previewParts } from "../preview/parts.ts";
import { radio } from "../radio/radio.ts";
import { remoteButton } from "../remote/remote-button.ts";
import { repeatBar } from "../schedules/repeat-bar.ts";
import { connectorsChip } from "../side-tools/connectors-chip.ts";
import { contextMeter } from "../side-tools/context-meter.ts";
import { toolColumn } from "../side-tools/tool-column.ts";
import { chatTrouble } from "../sidebar/chats/chat-trouble.ts";
import { focusButton, focusEdge } from "../sidebar/layout/focus-mode.ts";
import { sidebar } from "../sidebar/sidebar.ts";
import { paneHead } from "../split/pane-head.ts";
import { splitView } from "../split/split-view.ts";
import { chatSwitcher } from "../switcher/switcher.ts";
import { mouseNavigation } from "../tabs/navigation.ts";
import { tabStrip } from "../tabs/strip.ts";
import { approvalCards } from "../turns/approval/approval-node.ts";
import { rowEntrances } from "../turns/entrances.ts";
import { newFiles } from "../turns/markdown/file-links.ts";
import { helperSteps } from "../turns/rows/helper-row.ts";
import { TAB_KINDS } from "./tab-kinds.ts";

export const VIEW_PARTS: ViewPart[] = [
  sidebar,
  chatTrouble,
  focusButton,
  focusEdge,
  crumb,
  ...previewParts(TAB_KINDS),
  radio,
  artifactsTab,
  changesTab,
  tasksButton,
  remoteButton,
  bell,
  tabStrip,
  splitView,
  chatSwitcher,
  mouseNavigation,
  windowButtons,
  approvalCards,
  helperSteps,
  helperView,
  rowEntrances,
  newFiles,
  workingTicker,
  sendNotices,
  spokenNews,
  suggestedReplies,
];

export const PANE_PARTS: PanePart[] = [
  paneHead,
  repeatBar,
  helperList,
  accessLine,
  composer,
  chatNotices,
  attachments,
  skillPicker,
  modelChips,
  modeButton,
  approvalButton,
  connectorsChip,
  contextMeter,
  dictateButton,
  sendButton,
  // After all others in the composer's row, since it fits their words.
  rowWords,
  queuedMessages,
  // The conversation is drawn after the composer, whose height decides how much room it has to scroll in.
  conversation,
  chatScrolling,
  landmarks,
  firstWelcome,
  readerMouse,
  toolColumn,
];
