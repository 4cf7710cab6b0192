import { type Fields, textOf } from "../../common/rules/loose-json.ts";

/** Which agent, model, mode and effort a record names. A choice's id is the CLI and its model, with a colon between. */
export function cliDetails(record: Fields): Fields {
  const choice = textOf(record.coderChoiceId || record.choiceId || record.model);
  const colon = choice.indexOf(":");
  return {
    cli: record.cli || (colon < 0 ? choice : choice.slice(0, colon)) || undefined,
    model_id: colon < 0 ? undefined : choice.slice(colon + 1),
    mode: record.mode || undefined,
    effort: record.effort || undefined,
  };
}
