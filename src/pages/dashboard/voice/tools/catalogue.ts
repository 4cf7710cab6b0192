/**
 * What the speech model is told of each tool. It never learns an id: every tool takes names in the user's own
 * words, and the handlers find what is meant. The handlers also check whether the user has said yes, whatever
 * the model claims.
 */
import type { VoiceTool } from "../talk-tools.ts";

/** What show_page shows. */
export const PAGES = [
  "home",
  "agents",
  "scheduler",
  "connectors",
  "workspaces",
  "meetings",
  "dictation",
  "settings",
] as const;

type Schema = Record<string, unknown>;

const text = (description: string): Schema => ({ type: "string", description });
const oneOf = (description: string, ...values: string[]): Schema => ({
  type: "string",
  enum: values,
  description,
});
const whole = (description: string, minimum: number, maximum: number): Schema => ({
  type: "integer",
  minimum,
  maximum,
  description,
});
const number = (description: string, range: Schema = {}): Schema => ({
  type: "number",
  ...range,
  description,
});
const named = (what: string, example: string): Schema =>
  text(`The ${what}'s name in the user's own words, such as "${example}".`);
const forAgent = (what: string): Schema =>
  text(
    `${what} Written the way the user would type it, in their own voice ("I", "me"), never about "the user".`,
  );

const CHAT = named("chat", "the billing one");
const CHATS = { type: "array", items: { type: "string" } };
const CONFIRMED: Schema = {
  type: "boolean",
  description: "True only when this was asked about, and the user has said yes to it.",
};

function tool(
  name: string,
  description: string,
  properties: Record<string, Schema> = {},
  ...required: string[]
) {
  const parameters = { type: "object", properties, required, additionalProperties: false };
  return { type: "function", name, description, parameters } satisfies VoiceTool;
}

const ON_SCREEN = "Without a chat it means the one on screen.";

export const TOOLS: readonly VoiceTool[] = [
  tool(
    "list_chats",
    "Lists the chats, newest first: name, agent, project, status (working, waiting for the user, error, unread, idle), last line, and minutes since it last spoke.",
  ),
  tool(
    "needs_me",
    "Tells what needs the user now: chats that asked something, chats that failed, finished chats they have not seen, chats still busy, and schedules that ask for attention.",
  ),
  tool(
    "on_screen",
    "Reads which page of Tamsel is in front and which chat is shown, with its project, agent and status. Call it first for every question about where the user is, and answer only from its result. When it says that Tamsel is not in front, only look can tell which app the user is in.",
  ),
  tool("open_chat", "Puts the named chat on screen.", { chat: CHAT }, "chat"),
  tool(
    "send_to_chat",
    `Sends a chat a message as if the user had typed it. A busy chat queues it. It returns at once, and you are told the reply when it comes. ${ON_SCREEN}`,
    { chat: CHAT, message: forAgent("What the chat's agent is to read.") },
    "message",
  ),
  tool("read_chat", `Reads the last exchanges of a chat: requests, replies and errors. ${ON_SCREEN}`, {
    chat: CHAT,
    exchanges: whole("How many exchanges, 1 when left out.", 1, 3),
  }),
  tool("stop_chat", "Stops a working chat. Only when the user asks for it.", { chat: CHAT }, "chat"),
  tool(
    "running_agents",
    "Counts the chats that work now in all projects, each with what it does and for how many minutes.",
  ),
  tool(
    "close_chat",
    `Closes a chat's tab. The chat stays in the list. For a working chat the first call answers needsConfirm: say so, ask, and call again with confirmed only after the user has agreed. ${ON_SCREEN}`,
    { chat: CHAT, confirmed: CONFIRMED },
  ),
  tool(
    "close_other_chats",
    `Closes every other tab and keeps this chat's. When one of them works, the first call answers needsConfirm: say so, ask, and call again with confirmed only after the user has agreed. ${ON_SCREEN}`,
    { chat: CHAT, confirmed: CONFIRMED },
  ),
  tool(
    "delete_chat",
    `Deletes a chat for good. Call it the moment the user asks for it, and don't ask first: that call deletes nothing, and answers the question that you then speak. Call it again with confirmed only once the user has said yes. ${ON_SCREEN}`,
    { chat: CHAT, confirmed: CONFIRMED },
  ),
  tool(
    "reopen_chat",
    "Brings back the tab that was closed last in the project on screen. Each further call goes one further back.",
  ),
  tool(
    "new_chat",
    "Starts a new chat, empty or with a first message, whose reply you are told when it comes. Without a project it starts in the one on screen.",
    { project: named("project", "the web shop"), message: forAgent("The first message.") },
  ),
  tool(
    "think",
    "Hands a question that needs reasoning to a stronger model, with the named chats (without any, the one on screen) and the list of chats: weighing chats against each other, judging whether work is finished, planning what comes next. Say a short holding phrase before you call it.",
    {
      question: text("The whole question, understandable by itself."),
      chats: {
        ...CHATS,
        description: 'Names of up to 4 chats in the user\'s own words, such as "the login one".',
      },
    },
    "question",
  ),
  tool(
    "remember",
    "Keeps something in your memory for later talks.",
    { note: text("One sentence that stands by itself, with names and dates written out.") },
    "note",
  ),
  tool(
    "apps",
    "Hands on a job in the user's connected apps: mail, messages, calendar, meetings, files and the like. It returns at once, and you are told the result when it is done.",
    { job: forAgent("The whole job.") },
    "job",
  ),
  tool(
    "reminders",
    "Sets a reminder, lists the coming ones, or cancels one.",
    {
      action: oneOf("What to do.", "add", "list", "cancel"),
      text: text("For add: what to remind the user of."),
      in_minutes: number("For add: minutes from now."),
      time: text('For add, without in_minutes: a clock time, such as "18:30" or "6:30 pm".'),
      date: text(
        "For add with a time: today, tomorrow, a weekday or YYYY-MM-DD. Without it, the next time that the clock shows that time.",
      ),
      about: text("For cancel: what the reminder is about."),
    },
    "action",
  ),
  tool(
    "memory",
    "Works your memory: finds its lines about something, lists all of it, or forgets the one line about something.",
    { action: oneOf("What to do.", "find", "list", "forget"), about: text("What it is about.") },
    "action",
  ),
  tool(
    "show_page",
    "Puts a page of Tamsel on screen.",
    {
      page: oneOf("The page.", ...PAGES),
    },
    "page",
  ),
  tool(
    "home",
    "Reads what Home shows: each agent with its state and activity, and how much each AI account has used of its limits.",
  ),
  tool(
    "preview",
    "Works the preview beside the chat: lists its tabs by name and address, opens an address, opens an empty tab, selects or closes a tab by name, and closes, widens, narrows or shows the preview. It never tells what a page says.",
    {
      action: oneOf(
        "What to do.",
        "list",
        "open",
        "new_tab",
        "select_tab",
        "close_tab",
        "close",
        "expand",
        "shrink",
        "show",
      ),
      url: text("For open: the address as the user said it, with host and port for a local server."),
      tab: named("tab", "the docs page"),
    },
    "action",
  ),
  tool(
    "terminal",
    "Works the terminals under the preview: lists them with their folders, reads their last lines with keys hidden, opens the pane, adds a tab, selects or closes one by name, and hides the pane. For a tab that runs a command, close first answers needsConfirm: ask, and call again with confirmed only after the user has agreed.",
    {
      action: oneOf("What to do.", "list", "read", "open", "new", "select", "close", "hide"),
      tab: named("terminal tab", "shell 2"),
      confirmed: CONFIRMED,
    },
    "action",
  ),
  tool("fork_chat", `Makes a new chat that carries a chat as its context, and opens it. ${ON_SCREEN}`, {
    chat: CHAT,
  }),
  tool(
    "side_by_side",
    "Shows two chats beside each other, or goes back to one. With one name, that chat stands beside the one on screen.",
    {
      action: oneOf("What to do.", "open", "close"),
      chats: { ...CHATS, description: 'One or two names in the user\'s own words, such as "the login one".' },
    },
    "action",
  ),
  tool(
    "copy",
    `Copies a whole chat, or only its last answer, to the clipboard. ${ON_SCREEN}`,
    { chat: CHAT, what: oneOf("What to copy.", "chat", "answer") },
    "what",
  ),
  tool(
    "artifacts",
    `Lists what a chat has made (files, documents, sheets, pictures, folders), opens its Artifacts, or opens one made file in the preview. ${ON_SCREEN}`,
    {
      action: oneOf("What to do.", "list", "show", "open"),
      chat: CHAT,
      name: named("file", "the price list"),
    },
    "action",
  ),
  tool(
    "notes",
    `Reads, adds a line to, replaces or clears a chat's notes, which its agent reads with the next message. ${ON_SCREEN}`,
    {
      action: oneOf("What to do.", "read", "add", "replace", "clear"),
      chat: CHAT,
      text: text("For add and replace: the words to write."),
    },
    "action",
  ),
  tool(
    "env",
    "Lists the environment variables that agents get in the folder of the chat on screen, or sets one. A spoken value is taken only for plain names such as PORT. For any other name the app opens the panel, and the user types the value. Never say a secret value aloud, and never ask for one.",
    {
      action: oneOf("What to do.", "list", "set"),
      name: text('The variable\'s name as it was said, such as "api key".'),
      value: text("For set with a plain name: the value."),
    },
    "action",
  ),
  tool(
    "switch_project",
    "Lists the projects with their folders and worktrees, or goes to one.",
    {
      action: oneOf("What to do.", "list", "go"),
      place: named("project or folder", "the checkout worktree"),
    },
    "action",
  ),
  tool(
    "models",
    "Tells which models the next message uses and which are there, or changes the agent's or the reviewer's. The reviewer with the model off turns the review off.",
    {
      action: oneOf("What to do.", "list", "set"),
      role: oneOf("Whose model; the agent's when left out.", "agent", "reviewer"),
      model: named("model", "the small one"),
    },
    "action",
  ),
  tool(
    "schedules",
    "Lists the schedules with their next run, last result and whether they need the user; runs one now, pauses or resumes one. An agent's proposal is run or turned on only after the user's yes: the first call answers needsConfirm. It can't make a schedule: ask a chat for that with send_to_chat.",
    {
      action: oneOf("What to do.", "list", "run", "pause", "resume"),
      schedule: named("schedule", "the morning summary"),
      confirmed: CONFIRMED,
    },
    "action",
  ),
  tool(
    "settings",
    "Works Tamsel's settings: names the pages, lists a page's options with values and choices, sets an option, undoes the last change, or opens a page. The pages Account and Permissions are the user's: set opens them and says so.",
    {
      action: oneOf("What to do.", "pages", "list", "set", "undo", "open"),
      page: named("settings page", "appearance"),
      option: named("option", "text size"),
      value: text("For set: the value in the user's own words."),
    },
    "action",
  ),
  tool(
    "look",
    "Takes a picture of the screen under the mouse and sends it with the user's request to a chat, which answers or does the job. It is the only way you can see the screen. Use it only when the user asks about something that they see. You are told when the chat has finished.",
    {
      request: forAgent("What is to be done with what is on screen."),
      to: oneOf(
        "chat_on_screen for something that the visible chat works on. wren_chat for everything else, and whenever no chat is visible.",
        "chat_on_screen",
        "wren_chat",
      ),
      allow: {
        type: "boolean",
        description:
          "Only once the user has replied to your question whether you may look: true for a clear yes, false for a no.",
      },
    },
    "request",
    "to",
  ),
  tool(
    "use_mac",
    "Hands on a job in other apps on the Mac, whatever it takes. It returns at once, and you are told the result when it is done.",
    { task: forAgent("The whole job.") },
    "task",
  ),
  tool(
    "ask_web",
    "Hands on a question that needs the internet. It returns at once, and you are told the answer when it is ready.",
    { question: forAgent("The whole question.") },
    "question",
  ),
  tool(
    "podcast",
    "Plays podcasts and other videos from YouTube in the preview. find gives up to 5 numbered picks, and play takes the number of one. heard tells what was said in the last minutes, and ask answers a question about all that was said so far. You know only what has played, never what comes.",
    {
      action: oneOf(
        "What to do.",
        "find",
        "play",
        "status",
        "pause",
        "resume",
        "back",
        "forward",
        "volume",
        "louder",
        "quieter",
        "heard",
        "ask",
      ),
      topic: text("For find: a few words to search for."),
      pick: whole("For play: the number of a pick.", 1, 5),
      seconds: whole("For back and forward: how far, 30 when left out.", 5, 3600),
      level: whole("For volume: how loud.", 0, 100),
      minutes: number("For heard: how far back, 2 when left out.", { minimum: 0.5, maximum: 60 }),
      question: text("For ask: the question."),
    },
    "action",
  ),
  tool(
    "control",
    "Works the Mac itself, one step at a time. Only for a job that is nothing more than opening one app or one web address; anything larger goes to use_mac. Finish with done. Give confirmed only after you asked what the say field gives, and the user said yes.",
    {
      action: oneOf("The step.", "open", "list", "press", "menu", "drag", "type", "key", "scroll", "done"),
      where: oneOf(
        "For list: the app in front with its windows (also when left out), the status icons of the menu bar, the front app's menus, or the Dock.",
        "app",
        "menu bar",
        "menus",
        "dock",
      ),
      app: named("app to open or to list", "the calendar"),
      url: text("For open: a web address that begins with https."),
      n: { type: "integer", description: "An item's number in the last list." },
      to: { type: "integer", description: "For drag: the number of the item to drop on." },
      text: text("For type: one line, exactly as it should appear."),
      keys: text('For key: lower-case names with plus signs, such as "return", "cmd+l" or "cmd+shift+t".'),
      direction: oneOf("For scroll.", "up", "down", "left", "right"),
      confirmed: CONFIRMED,
    },
    "action",
  ),
  tool(
    "connectors",
    `Lists the user's connected app accounts, tells which of them a chat may use, gives a chat one or takes it away, or opens the Connectors page for a new sign-in. ${ON_SCREEN}`,
    {
      action: oneOf("What to do.", "list", "chat", "add_to_chat", "remove_from_chat", "connect_new"),
      chat: CHAT,
      account: named("account", "my work mail"),
      app: named("app to connect", "the calendar"),
    },
    "action",
  ),
];
