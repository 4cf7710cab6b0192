import { zpAgent } from "../../contract/zp-agent.ts";
import { zpBackend } from "../../contract/zp-backend.ts";
import { zpConnectors } from "../../contract/zp-connectors.ts";
import { zpDash } from "../../contract/zp-dash.ts";
import { zpRemote } from "../../contract/zp-remote.ts";
import { zpScheduler } from "../../contract/zp-scheduler.ts";
import { zpVoice } from "../../contract/zp-voice.ts";
import { zpWindowsDictation } from "../../contract/zp-windows-dictation.ts";
import type { InstallBridge } from "../../platform/page-transport.ts";
import { exposeObject } from "./calls.ts";
import { reportClicks } from "./click-analytics.ts";
import { outputModes, reportActivity, reportErrors, runEach } from "./start-up.ts";
import { followAppTheme, followTone } from "./theme-bootstrap.ts";

export const install: InstallBridge = (transport) => {
  const modes = outputModes(transport.startArguments);
  const filePath = (file: unknown) => transport.pathOfFile(file);
  runEach([
    () => reportErrors(transport),
    () => reportClicks(transport, "dashboard"),
    () => exposeObject(transport, zpBackend, {}),
    () => exposeObject(transport, zpWindowsDictation, {}),
    () => exposeObject(transport, zpDash, { platform: transport.os, filePath }),
    () => exposeObject(transport, zpAgent, { ...modes, filePath }),
    () => followTone(transport),
    () => exposeObject(transport, zpScheduler, {}),
    () => exposeObject(transport, zpRemote, {}),
    () => exposeObject(transport, zpVoice, {}),
    () => exposeObject(transport, zpConnectors, {}),
    () => followAppTheme(transport),
    () => reportActivity(transport),
  ]);
};
