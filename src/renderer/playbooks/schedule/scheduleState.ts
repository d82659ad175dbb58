import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import { type OutputDestination, type SessionCadence } from '#shared/schemas/sessionRequirements.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { USUAL_TIME } from '#shared/workflowSchedule.ts';

export const HEARTBEAT_MINUTES = [1, 5, 10, 30, 60];

export interface ScheduleEditorInitial {
  cadence?: SessionCadence | null;
  outputDestination?: OutputDestination | null;
  approvalPolicy?: ApprovalPolicy | null;
}

export interface ScheduleEditorState {
  kind: 'manual' | 'daily' | 'weekly' | 'monthly' | 'cron' | 'heartbeat';
  timeOfDay: string;
  dayOfWeek: number;
  dayOfMonth: number;
  cronExpr: string;
  heartbeatIntervalMinutes: number;
  approvalPolicy: ApprovalPolicy;
  destinationKind: OutputDestination['kind'];
  destinationTarget: string;
}

export interface ScheduleUpdate {
  /** Absent: the stored trigger stays as it is. */
  trigger?: TriggerConfig;
  approvalPolicy: ApprovalPolicy;
  outputDestination: OutputDestination;
}

type StoredTrigger = TriggerConfig | null | undefined;

export const clockTime = (hour: number, minute: number): string =>
  [hour, minute].map((part) => String(part).padStart(2, '0')).join(':');

export function deriveCadenceFromTrigger(trigger: StoredTrigger): SessionCadence {
  const expression = trigger?.type === 'schedule' && trigger.enabled ? trigger.schedule?.trim() : '';
  if (!expression) return { kind: 'manual' };
  const fields = expression.split(/\s+/).join(' ');
  const [, minute, hour, days = ''] = /^(\d+) (\d+) (.+)$/.exec(fields) ?? [];
  const timeOfDay = clockTime(Math.min(Number(hour), 23), Math.min(Number(minute), 59));
  if (days === '* * *') return { kind: 'daily', timeOfDay };
  const [, dayOfWeek] = /^\* \* ([0-6])$/.exec(days) ?? [];
  if (dayOfWeek) return { kind: 'weekly', dayOfWeek: Number(dayOfWeek), timeOfDay };
  const [, dayOfMonth] = /^([1-9]|[12]\d|3[01]) \* \*$/.exec(days) ?? [];
  if (dayOfMonth) return { kind: 'monthly', dayOfMonth: Number(dayOfMonth), timeOfDay };
  return { kind: 'cron', expression };
}

const heartbeatCron = (minutes: number) => (minutes === 60 ? '0 * * * *' : `*/${minutes} * * * *`);

function heartbeatOf(cadence: ScheduleEditorInitial['cadence']): number | undefined {
  const fields = cadence?.kind === 'cron' ? cadence.expression.trim().split(/\s+/).join(' ') : '';
  return HEARTBEAT_MINUTES.find((minutes) => heartbeatCron(minutes) === fields);
}

/** Whoever takes what is offered should not pay for hundreds of runs a day. */
const initialHeartbeat = (cadence: ScheduleEditorInitial['cadence']): number => heartbeatOf(cadence) ?? 60;

export function buildScheduleEditorState({
  cadence,
  outputDestination,
  approvalPolicy,
}: ScheduleEditorInitial): ScheduleEditorState {
  const kind = !cadence || cadence.kind === 'skipped' ? 'manual' : cadence.kind;
  return {
    kind: heartbeatOf(cadence) ? 'heartbeat' : kind,
    timeOfDay: (cadence && 'timeOfDay' in cadence && cadence.timeOfDay) || USUAL_TIME,
    dayOfWeek: cadence?.kind === 'weekly' ? cadence.dayOfWeek : 1,
    dayOfMonth: cadence?.kind === 'monthly' ? cadence.dayOfMonth : 1,
    cronExpr: cadence?.kind === 'cron' ? cadence.expression : '',
    heartbeatIntervalMinutes: initialHeartbeat(cadence),
    approvalPolicy: approvalPolicy ?? 'interactive',
    destinationKind: outputDestination?.kind ?? 'workspace_folder',
    destinationTarget: outputDestination?.target ?? '',
  };
}

const numberOr = (text: string | undefined, fallback: number) =>
  text && /^\d+$/.test(text) ? Number(text) : fallback;

function cronTime({ timeOfDay }: ScheduleEditorState): string {
  const [hour, minute] = timeOfDay.split(':');
  return `${numberOr(minute, 0)} ${numberOr(hour, 9)}`;
}

export function buildCronExpression(state: ScheduleEditorState): string | null {
  switch (state.kind) {
    case 'manual':
      return null;
    case 'cron':
      return state.cronExpr.trim() || null;
    case 'daily':
      return `${cronTime(state)} * * *`;
    case 'weekly':
      return `${cronTime(state)} * * ${state.dayOfWeek}`;
    case 'monthly':
      return `${cronTime(state)} ${Math.min(Math.max(state.dayOfMonth, 1), 31)} * *`;
    case 'heartbeat':
      return heartbeatCron(state.heartbeatIntervalMinutes);
  }
}

const takesTarget = (kind: OutputDestination['kind']): boolean =>
  kind !== 'skipped' && kind !== 'none' && kind !== 'feed';

/** Given the stored trigger, it changes no more of it than the owner has. */
export function buildScheduleUpdate(state: ScheduleEditorState, stored?: StoredTrigger): ScheduleUpdate {
  const { approvalPolicy, destinationKind: kind } = state;
  const target = takesTarget(kind) && state.destinationTarget.trim();
  const rest = { approvalPolicy, outputDestination: { kind, ...(target && { target }) } };
  const schedule = buildCronExpression(state);
  const before = buildCronExpression(buildScheduleEditorState({ cadence: deriveCadenceFromTrigger(stored) }));
  if (stored && schedule === before) return rest;
  if (schedule) {
    const timezone = stored?.timezone;
    return { ...rest, trigger: { type: 'schedule', enabled: true, schedule, ...(timezone && { timezone }) } };
  }
  // Paused, not forgotten: the owner, or a pack's own switch, can turn it on again.
  return { ...rest, trigger: { ...(stored ?? { type: 'manual' }), enabled: false } };
}

export const shallowEqual = (a: ScheduleEditorState, b: ScheduleEditorState): boolean =>
  (Object.keys(a) as (keyof ScheduleEditorState)[]).every((field) => a[field] === b[field]);
