/** Cursor lists a model as one id, such as `gpt-5.6-high-fast`. A session takes it as a base model and its parameters. */
import { type Fields, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { AcpRefusal } from "./acp-server.ts";

/** `variant` is the rest of the id: empty, or beginning with "-" or "[". */
export function modelSelection(model: string, offered: readonly string[]): { base: string; variant: string } {
  const wanted = model === "auto" && offered.includes("default") ? "default" : model;
  const base = offered
    .toSorted((one, other) => other.length - one.length)
    .find((value) => wanted.startsWith(value) && /^($|[-[])/.test(wanted.slice(value.length)));
  if (!base)
    throw new AcpRefusal(`Cursor does not offer model "${model}". Choose an available Cursor model.`);
  return { base, variant: wanted.slice(base.length) };
}

/** The value for each parameter that the variant names. `options` are the session's, once the base model is set. */
export function modelParameters(variant: string, options: readonly Fields[]): Map<string, string> {
  const parameters = options.filter(
    ({ id, category }) => id !== "model" && category !== "model" && category !== "mode",
  );
  if (!variant) return new Map();
  const inBrackets = /^\[(.*)\]$/s.exec(variant)?.[1];
  return inBrackets === undefined ? fromWords(variant, parameters) : fromPairs(inBrackets, parameters);
}

function fromPairs(pairs: string, parameters: Fields[]): Map<string, string> {
  const chosen = new Map<string, string>();
  for (const pair of pairs.split(",").filter(Boolean)) {
    const [id = "", value = "", ...more] = pair.split("=");
    if (more.length > 0 || !parameters.some((parameter) => parameter.id === id && offers(parameter, value)))
      throw new AcpRefusal(`Cursor does not offer model parameter "${pair}".`);
    chosen.set(id, value);
  }
  return chosen;
}

/** A word is a value that one parameter offers, or the name of one that can be switched on. */
function fromWords(variant: string, parameters: Fields[]): Map<string, string> {
  const chosen = new Map<string, string>();
  const topEffort = parameters.some((parameter) => offers(parameter, "extra-high")) ? "extra-high" : "xhigh";
  for (const written of variant.match(/extra-high(?=-|$)|[^-]+/g) ?? []) {
    const word = written === "extra-high" ? topEffort : written;
    const [match, ...others] = parameters.filter(
      (parameter) => offers(parameter, word) || (parameter.id === word && offers(parameter, "true")),
    );
    if (!match || others.length > 0 || chosen.has(textOf(match.id)))
      throw new AcpRefusal(`Cursor does not offer model variant "${variant}".`);
    chosen.set(textOf(match.id), offers(match, word) ? word : "true");
  }
  return chosen;
}

function offers(parameter: Fields, value: string): boolean {
  return recordsOf(parameter.options).some((option) => option.value === value);
}
