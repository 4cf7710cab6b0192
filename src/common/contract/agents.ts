import { attachmentOperations } from "./attachments.ts";
import { chatOperations } from "./chats.ts";
import { cliOperations } from "./clis.ts";
import { contextOperations } from "./context.ts";
import { desktopOperations } from "./desktop.ts";
import { dictationOperations } from "./dictation.ts";
import { englishOperations } from "./english.ts";
import { helperOperations } from "./helpers.ts";
import { jobOperations } from "./jobs.ts";
import { memoryOperations } from "./memory.ts";
import { memoryUsageOperations } from "./memory-usage.ts";
import { notificationOperations } from "./notifications.ts";
import { bridgeObject } from "./operations.ts";
import { outputOperations } from "./outputs.ts";
import { previewOperations } from "./preview.ts";
import { projectOperations } from "./projects.ts";
import { reviewOperations } from "./review.ts";
import { repeatOperations } from "./schedules.ts";
import { skillOperations } from "./skills.ts";
import { terminalOperations } from "./terminals.ts";
import { turnOperations } from "./turns.ts";
import { usageOperations } from "./usage.ts";

/** The Agents view's object, which Settings and Home use too. */
export const zpAgent = bridgeObject("zpAgent", ["dashboard"], {
  ...chatOperations,
  ...turnOperations,
  ...helperOperations,
  ...reviewOperations,
  ...jobOperations,
  ...contextOperations,
  ...memoryOperations,
  ...projectOperations,
  ...cliOperations,
  ...skillOperations,
  ...usageOperations,
  ...attachmentOperations,
  ...outputOperations,
  ...notificationOperations,
  ...desktopOperations,
  ...memoryUsageOperations,
  ...previewOperations,
  ...englishOperations,
  ...terminalOperations,
  ...repeatOperations,
  ...dictationOperations,
});
