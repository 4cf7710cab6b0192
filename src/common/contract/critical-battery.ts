import { bridgeObject, lasting, push, request } from "./operations.ts";

export const zpCriticalBattery = bridgeObject("zpCriticalBattery", ["critical-battery"], {
  onState: lasting(push<{ percentage: number | null }>()),
  dismiss: request<[], { ok: true }>(),
});
