/**
 * The words in which the calls between the app's pages and the main process are written down.
 *
 * Each object that a page finds on its window (`zpDash`, `zpAgent` ...) is one record of members made with the
 * functions below. The page's side of the object, the names on the wire, the types of the handlers in the main
 * process and the list of pages that may call an operation all come from that record, so nothing is named twice.
 */
import { SMALL_WINDOW_NAMES } from "./small-windows.ts";

/** Every kind of page the app has. The host knows which kind a call comes from; a message can't claim it. */
export const PAGE_KINDS = [
  "dashboard",
  "onboarding",
  "preview-window",
  "orb-layer",
  ...SMALL_WINDOW_NAMES,
] as const;
export type PageKind = (typeof PAGE_KINDS)[number];

interface Named {
  /** The object and the member, as a page writes it: "zpDash.getVersion". Set by `bridgeObject`. */
  readonly name: string;
  /** The pages that have the object. Nobody else may call the operation. */
  readonly pages: readonly PageKind[];
}

/** A call that is answered once. `Sent` is what travels: the arguments as they are, or one record of them. */
export interface Request<Args extends unknown[], Reply, Sent extends unknown[]> extends Named {
  readonly kind: "request";
  readonly send: (...args: Args) => Sent;
  /** Exists for the compiler only. */
  readonly reply?: Reply;
}

/** A call that nobody answers. */
export interface Notice<Args extends unknown[], Sent extends unknown[]> extends Named {
  readonly kind: "notice";
  readonly send: (...args: Args) => Sent;
  /** Cuts one call that is too long for a notice into several. */
  readonly cut?: (...args: Args) => Args[];
}

/** Something the main process tells pages. `Heard` is what a page's callback receives. */
export interface Push<Payload, Heard extends unknown[], Lasting extends boolean> extends Named {
  readonly kind: "push";
  /** The name pushes travel under. Two members that hear the same pushes share it. */
  readonly channel: string;
  /** A lasting subscription stays until the page unloads; any other returns the function that ends it. */
  readonly lasting: Lasting;
  /** What the callback receives for a payload; null when this push is not for it. */
  readonly hear: (payload: Payload) => Heard | null;
}

/** A member the page's own bridge script provides: a value read at load, or something answered in the page. */
export interface Given<Value> extends Named {
  readonly kind: "given";
  /** Exists for the compiler only. */
  readonly value?: Value;
}

// biome-ignore lint/suspicious/noExplicitAny: any operation at all, whatever its types
export type AnyRequest = Request<any, any, any>;
// biome-ignore lint/suspicious/noExplicitAny: as above
export type AnyNotice = Notice<any, any>;
// biome-ignore lint/suspicious/noExplicitAny: as above
export type AnyPush = Push<any, any, boolean>;
export type Member = AnyRequest | AnyNotice | AnyPush | Given<unknown>;
export type Members = { readonly [key: string]: Member | Members };

const unnamed: Named = { name: "", pages: [] };
const asGiven = <Args extends unknown[]>(...args: Args): Args => args;

/** `request<[payload: { repoPath: string }], Answer<{ chats: ChatIndexRow[] }>>()`: the arguments travel as they are. */
export function request<Args extends unknown[], Reply>(): Request<Args, Reply, Args> {
  return { ...unnamed, kind: "request", send: asGiven };
}

/** `packed((cli: string) => ({ cli })).answers<Done>()`: the arguments travel as the one value the function makes. */
export function packed<Args extends unknown[], Sent>(pack: (...args: Args) => Sent) {
  const send = (...args: Args): [payload: Sent] => [pack(...args)];
  return {
    answers: <Reply>(): Request<Args, Reply, [payload: Sent]> => ({ ...unnamed, kind: "request", send }),
  };
}

/** For requests about the one thing that has this id: `byId.answers<Done>()`. */
export const byId = packed((id: string) => ({ id }));

/** `notice<[id: string]>()`: one way, the arguments as they are. */
export function notice<Args extends unknown[] = []>(): Notice<Args, Args> {
  return { ...unnamed, kind: "notice", send: asGiven };
}

/** `packedNotice((id: string, data: string) => ({ id, data }))`: one way, as the one value the function makes. */
export function packedNotice<Args extends unknown[], Sent>(
  pack: (...args: Args) => Sent,
): Notice<Args, [payload: Sent]> {
  return { ...unnamed, kind: "notice", send: (...args) => [pack(...args)] };
}

/** A notice whose call is sent in as many pieces as `cut` makes of it. */
export function inPieces<Args extends unknown[], Sent extends unknown[]>(
  whole: Notice<Args, Sent>,
  cut: (...args: Args) => Args[],
): Notice<Args, Sent> {
  return { ...whole, cut };
}

/** `push<ChatEvent>()`: the callback receives the payload; subscribing returns the function that ends it. */
export function push<Payload = undefined>(): Push<Payload, [payload: Payload], false> {
  return { ...unnamed, kind: "push", channel: "", lasting: false, hear: (payload) => [payload] };
}

/** A push that says no more than that something happened. */
export function signal(): Push<undefined, [], false> {
  return { ...push(), hear: () => [] };
}

/** A subscription that stays until the page unloads. */
export function lasting<Payload, Heard extends unknown[]>(
  subscription: Push<Payload, Heard, boolean>,
): Push<Payload, Heard, true> {
  return { ...subscription, lasting: true };
}

/** The same pushes as another member's, or a push's payload put in another form, or only some of the pushes. */
export function heardAs<Payload, Heard extends unknown[]>(
  subscription: Push<Payload, unknown[], boolean>,
  hear: (payload: Payload) => Heard | null,
): Push<Payload, Heard, false> {
  return { ...subscription, lasting: false, hear };
}

/** `given<string>()`: see `Given`. */
export function given<Value>(): Given<Value> {
  return { ...unnamed, kind: "given" };
}

/** One object of a page's window: its name there, the pages that have it, and its members (groups may nest). */
export interface BridgeObject<Group extends Members, Name extends string = string> {
  readonly objectName: Name;
  readonly pages: readonly PageKind[];
  readonly members: Group;
}

export function bridgeObject<Group extends Members, Name extends string>(
  objectName: Name,
  pages: readonly PageKind[],
  members: Group,
): BridgeObject<Group, Name> {
  return { objectName, pages, members: named(members, objectName, pages) as Group };
}

export function isMember(entry: Member | Members): entry is Member {
  return typeof entry.kind === "string";
}

/** Every member of an object, groups included. */
export function membersOf(group: Members): Member[] {
  return Object.values(group).flatMap((entry) => (isMember(entry) ? [entry] : membersOf(entry)));
}

function named(group: Members, prefix: string, pages: readonly PageKind[]): Members {
  return Object.fromEntries(
    Object.entries(group).map(([key, entry]) => {
      const name = `${prefix}.${key}`;
      if (!isMember(entry)) return [key, named(entry, name, pages)];
      // A push that shares another member's pushes already carries that member's channel.
      if (entry.kind === "push") return [key, { ...entry, name, pages, channel: entry.channel || name }];
      return [key, { ...entry, name, pages }];
    }),
  );
}

/** An object as a page sees it. */
export type PageObject<Group> = {
  readonly [Key in keyof Group]: Group[Key] extends Request<infer Args, infer Reply, infer _Sent>
    ? (...args: Args) => Promise<Reply>
    : Group[Key] extends Notice<infer Args, infer _Sent>
      ? (...args: Args) => void
      : Group[Key] extends Push<infer _Payload, infer Heard, infer Lasting>
        ? (callback: (...heard: Heard) => void) => Lasting extends true ? void : () => void
        : Group[Key] extends Given<infer Value>
          ? Value
          : PageObject<Group[Key]>;
};

/** The members a page's bridge script has to provide itself. */
export type GivenMembers<Group> = {
  readonly [Key in keyof Group as Group[Key] extends Given<infer _Value>
    ? Key
    : never]: Group[Key] extends Given<infer Value> ? Value : never;
};
