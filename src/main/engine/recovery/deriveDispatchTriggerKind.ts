import { RUN_TRIGGER_KINDS, type RunTriggerKind } from '#shared/schemas/workflowRun.ts';

/** Kinds that rooms and hooks name differently from runs. */
const OTHER_NAMES: Record<string, RunTriggerKind> = {
  background: 'room_background',
  message: 'room_message',
  chat: 'chat_handoff',
  'post-execution': 'system',
};

const isTriggerKind = (kind: string): kind is RunTriggerKind =>
  (RUN_TRIGGER_KINDS as readonly string[]).includes(kind);

const toTriggerKind = (kind: string): RunTriggerKind =>
  isTriggerKind(kind) ? kind : (OTHER_NAMES[kind] ?? 'system');

/** What started a run that a hook or a room's responsibility dispatches. */
export function deriveDispatchTriggerKind({
  explicit,
  responsibilityTriggerKind: responsibility,
  hookType,
}: {
  explicit?: RunTriggerKind | undefined;
  responsibilityTriggerKind?: string | undefined;
  hookType?: string | undefined;
}): RunTriggerKind {
  if (explicit) return explicit;
  // A responsibility that says "manual" knows less than the hook that fired.
  if (responsibility && responsibility !== 'manual') return toTriggerKind(responsibility);
  return toTriggerKind(hookType ?? responsibility ?? 'manual');
}
