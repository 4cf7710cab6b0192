import type { FaqEntry } from "../../common/contract/records/app.ts";

/** What Help shows when the cloud has nothing to give, as when the computer is offline. */
export const FALLBACK_FAQS: readonly FaqEntry[] = [
  {
    id: "agents-what",
    cat: "Agents",
    q: "What is the Agents view?",
    a: "It runs your coding agents as chats inside your projects, without a terminal. The agents are programs of their own: each is installed and signed in separately from Tamsel.",
  },
  {
    id: "agents-cost",
    cat: "Agents",
    q: "Do agents cost extra?",
    a: "Tamsel charges nothing for them. Each agent runs under your own account with its provider, and uses that plan's limits.",
  },
  {
    id: "agents-logins",
    cat: "Agents",
    q: "Can I use two accounts with one agent?",
    a: "Yes. Add a second login under the agent logins in Settings, then choose which one a chat uses.",
  },
  {
    id: "activate",
    cat: "Getting started",
    q: "How do I dictate?",
    a: "Put the cursor where the words should go, hold the dictation key and speak. Let go, and they are typed. With Hands-free dictation on in Settings, tap the key twice and speak without holding it.",
    needs: "dictation",
  },
  {
    id: "nothing-types",
    cat: "Dictation",
    q: "Why is nothing typed when I dictate?",
    a: "Tamsel needs the Accessibility permission to type into other apps. Turn it on in System Settings, under Privacy & Security.",
    needs: "macOS dictation",
  },
  {
    id: "dictionary",
    cat: "Accuracy",
    q: "How do I teach Tamsel a name or a term?",
    a: "Add it to the Dictionary on the Dictation page, written the way you want it typed.",
    needs: "dictation",
  },
  {
    id: "meetings-record",
    cat: "Meetings",
    q: "How do I record a meeting?",
    a: "Accept the offer that appears when a call begins, or start a recording on the Meetings page. To hear the other people it may need a permission, which Settings lists under Permissions.",
  },
  {
    id: "meetings-insights",
    cat: "Meetings",
    q: "What of a meeting leaves my computer?",
    a: "The recording is made and transcribed on your computer. To name the meeting, write notes or answer a question, your own agent sends the transcript to its provider. The name is made as soon as the recording ends.",
  },
  {
    id: "connectors-approval",
    cat: "Connectors",
    q: "What may an agent do with my connected accounts?",
    a: "It can use only the accounts you have selected for its chat, and there only what you allowed when you connected them.",
  },
  {
    id: "offline",
    cat: "Privacy",
    q: "What leaves my computer?",
    a: "What you ask an agent goes to that agent's provider. Your chats are saved in your projects. An account service, where you use one, receives your sign-in, counts of what you use and, unless you turn them off, crash reports.",
  },
  {
    id: "tickets",
    cat: "Support",
    q: "How do I reach a person?",
    a: "Open a support ticket on this page. The reply appears beside it.",
    needs: "support team",
  },
  {
    id: "send-logs",
    cat: "Support",
    q: "How do I send the log files?",
    a: "Choose Send logs in Settings, under General. They tell what the app did, and never hold your words.",
    needs: "support team",
  },
];
