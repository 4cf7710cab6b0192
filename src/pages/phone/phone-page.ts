/** Reads the shared project's whole state again and again, and brings the page into line with it. */
import type { PhoneChatRow, PhoneResult, PhoneState } from "../../common/contract/records/remote.ts";
import { effortLabel } from "../../common/rules/clis/effort-levels.ts";
import { h, setText } from "../design/elements.ts";
import { showToast } from "../shared/toast.ts";
import { createCommands, type Pending } from "./commands.ts";
import { createConnection, type RequestFailed } from "./connection.ts";
import { createConversation } from "./conversation.ts";
import { matchChildren } from "./keyed-children.ts";
import { chatTitle, modelLabel } from "./names.ts";
import { buildScreens } from "./screens.ts";
import { createSettingsDialog, fill } from "./settings-dialog.ts";
import { keepDraft, readDraft } from "./storage.ts";

const POLL_MS = 1500;
const RETRY_MS = 3000;
const WHOLE_PROJECT = "all";

export function openPhonePage(body: HTMLElement): void {
  const connection = createConnection();
  const commands = createCommands(connection, { taken, finished, refused, lost, unanswered });
  const screens = buildScreens({
    retry: start,
    openPlace(id) {
      place = id;
      void poll();
    },
    startAgent: () => openSettings({ isNew: true }),
    openSettings: () => openSettings({ isNew: false }),
    back,
    submit,
    stop: () => void command({ action: "stop", chatId }),
    edited() {
      keepDraft(chatId, screens.input.value);
      setText(screens.composerError, "");
    },
  });
  const settings = createSettingsDialog(({ creating, settings: chosen, place: at }) =>
    command(
      creating
        ? { action: "create", chatId, settings: chosen, ...(at && { place: at }) }
        : { action: "settings", chatId, settings: chosen },
    ),
  );
  const conversation = createConversation(screens.conversation, { toast: showToast, followUp });

  let state: PhoneState | null = null;
  let chatId = "";
  let place = WHOLE_PROJECT;
  let secret = takeSecret();
  let isConnected = false;
  let isBusy = false;
  let isReading = false;
  /**
   * Set when a reading was asked for while one was running. Its answer may be outdated, so another one
   * follows at once.
   */
  let readAgain = false;
  /**
   * Counts up when a pairing begins and when it fails. The answer to a reading from an earlier era is not
   * shown.
   */
  let era = 0;
  let nextPoll = 0;
  let drawnList = "";

  function dropReadings(): void {
    clearTimeout(nextPoll);
    era++;
    readAgain = false;
  }

  async function start(): Promise<void> {
    dropReadings();
    screens.showPairing();
    try {
      if (secret) {
        await connection.pair(secret);
        secret = "";
        commands.forgetAll();
        free();
      }
    } catch (error) {
      // If no answer came, the secret may still be unused, and is kept for another try.
      if ((error as RequestFailed).status) secret = "";
      dropReadings();
      screens.failPairing((error as RequestFailed).message);
      return;
    }
    await poll();
  }

  async function poll(): Promise<void> {
    clearTimeout(nextPoll);
    readAgain = isReading;
    if (isReading) return;
    isReading = true;
    const asked = chatId;
    const since = era;
    try {
      const answer = await connection.readState(asked, place);
      if (asked === chatId && since === era) {
        isConnected = true;
        state = answer;
        setText(screens.notice, "");
        screens.showWorkspace();
        draw(answer);
        await commands.checkAll();
      }
    } catch (error) {
      const { status, message } = error as RequestFailed;
      if (since === era) {
        isConnected = false;
        if (status === 401 || screens.isPairing()) screens.failPairing(message);
        else setText(screens.notice, "Connection interrupted. Your draft is saved. Retrying...");
      }
    }
    isReading = false;
    follow();
    if (screens.isPairing() && !readAgain) return;
    const wait = isConnected ? POLL_MS : RETRY_MS;
    nextPoll = window.setTimeout(poll, readAgain ? 0 : wait);
  }

  function draw(now: PhoneState): void {
    setText(screens.device, now.device);
    const placeId = [place, now.activePlace].find((id) => now.places.some((listed) => listed.id === id));
    place = placeId ?? WHOLE_PROJECT;
    const places = now.places.map(({ id, name }) => ({ id, label: name }));
    // Filling a list again would close it under the user's finger.
    if (screens.places.textContent !== places.map(({ label }) => label).join(""))
      fill(screens.places, places, place);
    screens.places.value = place;
    drawList(now);
    if (chatId) drawChat(now);
  }

  function drawList(now: PhoneState): void {
    const shown = JSON.stringify([chatId, place, now.chats]);
    if (shown === drawnList) return;
    drawnList = shown;
    screens.noChats.hidden = now.chats.length > 0;
    matchChildren(screens.chats, now.chats, {
      keyOf: ({ id }) => id,
      make: ({ id }) =>
        h(
          "button",
          { type: "button", class: "phone-chat", click: () => openChat(id) },
          h("span", { class: "phone-chat__title" }),
          h("span", { class: "phone-chat__sub" }),
          h("span", { class: "phone-chat__status" }),
        ),
      update: (row, chat) => updateRow(row, chat, now),
    });
  }

  function updateRow(row: HTMLElement, chat: PhoneChatRow, now: PhoneState): void {
    const project = place === WHOLE_PROJECT && chat.spaceName ? `${chat.spaceName} · ` : "";
    const texts = [
      chatTitle(chat),
      project + modelLabel(now, chat.coderChoiceId),
      chat.running ? "Working" : "Ready",
    ];
    for (const [index, text] of texts.entries()) setText(row.children[index]!, text);
    row.classList.toggle("is-running", chat.running);
    row.ariaCurrent = chat.id === chatId ? "page" : null;
  }

  function drawChat(now: PhoneState): void {
    const { chat, project, device } = now;
    screens.composer.hidden = !chat;
    if (!chat) {
      setText(screens.title, "Agent unavailable");
      conversation.note("", "This chat is no longer available. Choose another agent.");
      return;
    }
    const isRunning = now.chats.some(({ id, running }) => id === chat.id && running);
    setText(screens.title, chatTitle(chat));
    setText(screens.crumb, project || "Agent");
    setText(screens.runState, isRunning ? "Working" : "Ready");
    setText(screens.target, project ? `${device} / ${project}` : device);
    setText(screens.settingsLabel, modelLabel(now, chat.coderChoiceId));
    setText(screens.effort, chat.effort ? effortLabel(chat.effort) : "Default");
    screens.sendButton.hidden = isRunning;
    screens.stopButton.hidden = !isRunning;
    conversation.draw(now, chat, isRunning);
  }

  /** The buttons are enabled while the page is connected and no command is on its way. */
  function follow(): void {
    const isReady = isConnected && !isBusy;
    for (const button of screens.controls) button.disabled = !isReady;
    setText(screens.connection, isConnected ? "Connected" : "Reconnecting");
    screens.connection.classList.toggle("is-lost", !isConnected);
    settings.follow({ isReady: isConnected, isBusy });
  }

  function openSettings(how: { isNew: boolean }): void {
    if (!state || !(how.isNew || state.chat)) return;
    settings.open(state, how);
    follow();
  }

  function openChat(id: string): void {
    saveDraft();
    chatId = id;
    setText(screens.composerError, "");
    screens.input.value = readDraft(id);
    screens.composer.hidden = true;
    setText(screens.title, "Loading conversation");
    setText(screens.runState, "");
    conversation.note("", "Loading conversation...");
    screens.workspace.dataset.view = "chat";
    screens.title.focus();
    void poll();
  }

  function back(): void {
    saveDraft();
    screens.workspace.dataset.view = "list";
    screens.chats.querySelector<HTMLElement>("[aria-current]")?.focus();
  }

  const saveDraft = () => chatId && keepDraft(chatId, screens.input.value);

  function setDraft(id: string, text: string): void {
    keepDraft(id, text);
    if (id === chatId) screens.input.value = text;
  }

  function submit(): void {
    const text = screens.input.value.trim();
    if (!isConnected || isBusy) return;
    if (!text) {
      setText(screens.composerError, "Write a message before sending.");
      screens.input.focus();
      return;
    }
    setText(screens.composerError, "");
    void command({ action: "send", chatId, text });
  }

  function followUp(review: string): void {
    const written = screens.input.value;
    setDraft(chatId, `${written}${written && "\n\n"}Address this review: ${review}`);
    screens.input.focus();
  }

  async function command(asked: Parameters<typeof commands.send>[0]): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    follow();
    await commands.send(asked);
    await poll();
  }

  /**
   * The computer has taken a command. A message leaves the box, which is free for the next one while the
   * agent works.
   */
  function taken({ request }: Pending): void {
    if (request.action !== "send") return;
    const draft = request.chatId === chatId ? screens.input.value : readDraft(request.chatId);
    if (draft.trim() === request.text) setDraft(request.chatId, "");
    free();
  }

  function finished(
    { request }: Pending,
    { ok, error, stopped, refused: isRefused, chat }: PhoneResult,
  ): void {
    free();
    if (request.action === "send" && stopped) return;
    if (ok === false || isRefused) {
      if (request.action === "send" && isRefused) returnText(request.chatId, request.text);
      tellFailure(error || "The command could not be completed.");
      return;
    }
    if (request.action === "create" && chat) {
      settings.close();
      openChat(chat.id);
    }
    if (request.action === "settings") {
      settings.close();
      showToast("Settings saved.");
    }
    if (request.action === "stop") showToast("Stop requested.");
  }

  function refused({ request }: Pending, reason: string): void {
    free();
    if (request.action === "send") returnText(request.chatId, request.text);
    tellFailure(reason);
  }

  function lost(): void {
    free();
    showToast(
      "A previous command belongs to an ended session. Check the chat before sending it again.",
      "error",
    );
  }

  function unanswered(): void {
    setText(screens.notice, "Checking whether your command reached the Mac.");
  }

  function free(): void {
    isBusy = false;
    follow();
  }

  /**
   * Puts a message that was not sent back into its chat's draft, unless it still stands there. What was
   * written since stays.
   */
  function returnText(id: string, text: string): void {
    const draft = id === chatId ? screens.input.value : readDraft(id);
    if (draft.trim() !== text) setDraft(id, draft ? `${text}\n\n${draft}` : text);
  }

  function tellFailure(reason: string): void {
    setText(screens.composerError, reason);
    settings.fail(reason);
  }

  body.append(screens.element, settings.element);
  // A new link in the same tab only changes the hash, and the page isn't loaded again.
  window.addEventListener("hashchange", () => {
    secret = takeSecret();
    if (secret) void start();
  });
  document.addEventListener("visibilitychange", () => {
    if (document.hidden) saveDraft();
    else void poll();
  });
  void start();
}

/**
 * Takes the secret that pairs this browser, once, from the address. It must not stay there or in the history.
 */
function takeSecret(): string {
  const secret = new URLSearchParams(location.hash.slice(1)).get("pair") ?? "";
  if (secret) history.replaceState(null, "", location.pathname);
  return secret;
}
