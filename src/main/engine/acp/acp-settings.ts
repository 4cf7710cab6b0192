/**
 * How each CLI is told a turn's model, effort and mode. Only what differs is sent, and a refusal ends the turn: it
 * never runs on another model than the one that was chosen.
 */
import { type Fields, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { AcpRefusal, type AcpServer } from "./acp-server.ts";
import { modelParameters, modelSelection } from "./cursor-models.ts";

/** An empty effort or mode is left as it is. */
export interface SessionSettings {
  model: string;
  effort: string;
  modeId: string;
}

export async function configureGrok(server: AcpServer, { model, effort }: SessionSettings): Promise<void> {
  if (model !== server.model) await server.setOption("model", model);
  server.model = model;
  if (effort && effort !== server.effort) await server.setOption("reasoning_effort", effort);
  server.effort = effort;
}

export async function configureKimi(server: AcpServer, settings: SessionSettings): Promise<void> {
  const { model, effort, modeId } = settings;
  if (!isSameModel(server.model, model)) {
    const picker = server.picker("model");
    const offered = valuesOf(picker).find((value) => isSameModel(value, model));
    if (picker) await server.setOption(picker.id, offered ?? model);
    else await server.set("session/set_model", { modelId: model });
    server.model = model;
  }

  const efforts = server.configOptions.find(({ id, category }) =>
    /think|effort|reason/.test(`${id} ${category}`),
  );
  if (efforts && effort && effort !== server.effort) {
    await server.setOption(efforts.id, effort);
    server.effort = effort;
  }

  if (server.modes.some((mode) => mode.id === modeId || mode.modeId === modeId))
    await setMode(server, modeId);
  // Only its plan mode keeps Kimi from editing.
  else if (modeId === "plan")
    throw new AcpRefusal("This Kimi has no plan mode, so it cannot work read-only.");
}

export async function configureOpencode(
  server: AcpServer,
  { model, effort, modeId }: SessionSettings,
): Promise<void> {
  if (model !== server.model) await server.setOption(modelPicker(server).id, model);
  server.model = model;
  const efforts = server.picker("effort");
  if (effort !== efforts?.currentValue && valuesOf(efforts).includes(effort))
    await server.setOption(efforts?.id, effort);
  const modes = server.picker("mode");
  const offered = valuesOf(modes);
  // At full access, an agent of the user's may have taken the place of "build". A session has it already,
  // except after a plan. Then it is the first one offered.
  const standIn = server.mode === "plan" ? offered.find((mode) => mode !== "plan") : server.mode;
  const wanted = offered.includes(modeId) ? modeId : standIn;
  if (!wanted || wanted === server.mode) return;
  await server.setOption(modes?.id, wanted);
  server.mode = wanted;
}

export async function configureCursor(server: AcpServer, { model, modeId }: SessionSettings): Promise<void> {
  if (model !== server.selectedModel) {
    const picker = modelPicker(server);
    const { base, variant } = modelSelection(model, valuesOf(picker));
    // A choice that fails half way has left the session on neither model.
    server.selectedModel = "";
    // Also when this is the present model: only this makes Cursor list the parameters that the model has.
    await server.setOption(picker.id, base);
    const defaults = recordsOf(server.modelConfigs.find(({ value }) => value === base)?.configOptions);
    const wanted = new Map([
      ...defaults.map(({ id, currentValue }): [string, unknown] => [textOf(id), currentValue]),
      ...modelParameters(variant, server.configOptions),
    ]);
    for (const [id, value] of wanted) {
      const present = server.configOptions.find((option) => option.id === id)?.currentValue;
      if (present !== value) await server.setOption(id, value);
    }
    server.selectedModel = model;
  }
  await setMode(server, modeId);
}

async function setMode(server: AcpServer, modeId: string): Promise<void> {
  if (modeId !== server.mode) await server.set("session/set_mode", { modeId });
  server.mode = modeId;
}

function modelPicker(server: AcpServer): Fields {
  const picker = server.picker("model");
  if (!picker) throw new AcpRefusal(`${server.cli.name} offered no model picker.`);
  return picker;
}

function valuesOf(picker: Fields | undefined): string[] {
  return recordsOf(picker?.options).map(({ value, id }) => textOf(value ?? id));
}

/** Kimi may put a provider before a model's name. */
function isSameModel(one: string, other: string): boolean {
  return one === other || one.endsWith(`/${other}`) || other.endsWith(`/${one}`);
}
