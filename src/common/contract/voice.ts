import type { Answer, Done, Refusal } from "./answers.ts";
import { bridgeObject, heardAs, packed, push, request, signal } from "./operations.ts";
import type {
  AccessRefusal,
  ControlAnswer,
  ControlEnd,
  ControlEvent,
  ControlStep,
  DueReminder,
  OrbPointer,
  PodcastAnswers,
  PodcastCommand,
  ReminderAnswers,
  ReminderCall,
  ScreenEvent,
  ScreenLook,
  ScreenStatus,
  Voice,
  VoiceCallAnswer,
  VoiceCheck,
  VoiceLockStatus,
  VoiceLogEntry,
  VoiceMemoryNote,
  VoiceSample,
  VoiceSettings,
  VoiceStatus,
  VoiceUsageEntry,
  VoiceUsageSummary,
} from "./records/voice.ts";

/** Wren, the spoken assistant. */
export const zpVoice = bridgeObject("zpVoice", ["dashboard"], {
  status: request<[], VoiceStatus>(),
  setKey: packed((key: string) => ({ key })).answers<Done>(),
  clearKey: request<[], { ok: true }>(),
  setSettings: request<[settings: Partial<VoiceSettings>], Answer<VoiceSettings>>(),
  sample: packed((voice: Voice) => ({ voice })).answers<VoiceSample>(),

  /** `sdp` is the page's offer, `mic` the microphone's label. Without a voice it is the saved one. */
  startCall: packed((sdp: string, voice: Voice | undefined, mic: string, memory: string) => ({
    sdp,
    voice,
    mic,
    memory,
  })).answers<VoiceCallAnswer>(),
  think: packed((question: string, context: string) => ({ question, context })).answers<
    Answer<{ answer: string }>
  >(),
  /** `kept`: how many notes there are now. */
  remember: packed((text: string) => ({ text })).answers<Answer<{ kept: number }>>(),
  forget: request<[], { ok: true }>(),
  oldMemory: request<[], VoiceMemoryNote[]>(),
  log: request<[entry: VoiceLogEntry], { ok: boolean; error?: string }>(),
  usage: request<[entry: VoiceUsageEntry], { ok: true; costUsd: number } | { ok: false }>(),
  usageSummary: packed((days: number) => ({ days })).answers<Answer<VoiceUsageSummary>>(),

  /** The talk has to end: the account is being deleted. */
  onEnd: signal(),

  appFront: request<[], boolean>(),
  onAppFront: heardAs(push<{ front?: boolean } | undefined>(), (app) => [Boolean(app?.front)]),
  podcast: request<[payload: PodcastCommand], PodcastAnswers[keyof PodcastAnswers]>(),

  reminders: {
    call: request<[payload: ReminderCall], ReminderAnswers[keyof ReminderAnswers]>(),
    /** Whether a talk is on in this page, so that what comes due is said aloud. */
    live: packed((on: boolean) => ({ live: on })).answers<unknown>(),
    onDue: push<DueReminder>(),
  },

  /** Answering only the user's voice. A clip is 16 kHz, mono, 16-bit audio in base64. */
  lock: {
    status: request<[], (VoiceLockStatus & { ok?: undefined }) | Refusal>(),
    prepare: request<[], Done>(),
    /** `clip` is the one to read again, counted from 0. */
    enroll: packed((clips: string[]) => ({ clips })).answers<
      ({ ok: true } & VoiceLockStatus) | (Refusal & { clip?: number })
    >(),
    /** Ends the teaching, and drops what was learnt so far. */
    stopEnrolling: request<[], Answer<VoiceLockStatus>>(),
    setOn: packed((on: boolean) => ({ on })).answers<Answer<VoiceLockStatus>>(),
    forget: request<[], Answer<VoiceLockStatus>>(),
    check: packed((pcm: string) => ({ pcm })).answers<(VoiceCheck & { ok?: undefined }) | Refusal>(),
  },

  /** Looking at the screen when the user asks for it. */
  screen: {
    /** Follows the pointer. Ends by itself when it is not asked for again every few minutes. */
    watch: packed((on: boolean) => ({ on })).answers<Answer<{ watching: boolean }>>(),
    status: request<[], Answer<ScreenStatus>>(),
    ask: request<[], Answer<{ allowed?: true; asking?: boolean }>>(),
    allow: request<[], Answer<{ allowed: true }>>(),
    decline: request<[], Done>(),
    requestAccess: request<[], { ok: true; access: "granted" } | AccessRefusal>(),
    look: request<[], ({ ok: true } & ScreenLook) | AccessRefusal>(),
    onEvent: push<ScreenEvent>(),
  },

  /** The orb's copy above a preview page. */
  orbLayer: {
    update: request<[state: Record<string, unknown>], Record<string, unknown> & { shown: boolean }>(),
    onPointer: push<OrbPointer>(),
  },

  /** The assistant's own chat, which may use the computer for a job it was handed. */
  macWorker: {
    grant: packed((chatId: string) => ({ chatId })).answers<Done>(),
    revoke: packed((chatId: string) => ({ chatId })).answers<{ ok: true }>(),
  },

  /** The assistant itself using the computer. */
  control: {
    step: request<[payload: ControlStep], ControlAnswer | AccessRefusal>(),
    end: packed((reason?: ControlEnd) => ({ reason })).answers<
      Answer<{ active: false; reason?: ControlEnd }>
    >(),
    onEvent: push<ControlEvent>(),
  },
});
