import { z } from 'zod';
import { getSetting, upsertSetting } from '#main/db/index.ts';
import { buildSetupCards } from '#main/onboarding/index.ts';
import { type AdviceLine, ALL_SET } from '#shared/homepage.ts';
import { isRecord } from '#shared/isRecord.ts';
import { localDate } from '#shared/localDate.ts';
import { getRankedActions } from './getRankedActions.ts';
import { getWorkspaceStage, type WorkspaceStage } from './workspaceStage.ts';

const STATE_KEY = 'advice_state';
/** A tip that was shown so often in a day makes way for the others. */
const IMPRESSION_SOFT_CAP = 3;

const AdviceStateSchema = z.object({
  dismissed: z.array(z.string()).catch(() => []),
  impressions: z
    .record(z.string(), z.object({ count: z.number(), lastShownDate: z.string() }))
    .catch(() => ({})),
  signals: z.record(z.string(), z.unknown()).catch(() => ({})),
  /** Wins over every rule while it is set. */
  pinnedLine: z.custom<AdviceLine>(isRecord).optional().catch(undefined),
});
export type AdviceState = z.infer<typeof AdviceStateSchema>;

/** What can't be read counts as empty. */
export function getAdviceState(workspaceId: string): AdviceState {
  const stored = getSetting(workspaceId, STATE_KEY) ?? '{}';
  try {
    return AdviceStateSchema.parse(JSON.parse(stored));
  } catch {
    return AdviceStateSchema.parse({});
  }
}

function storeState(workspaceId: string, state: AdviceState): AdviceState {
  upsertSetting(workspaceId, STATE_KEY, JSON.stringify(state));
  return state;
}

function impressionsOn(now: Date, { impressions }: AdviceState, id: string): number {
  const shown = impressions[id];
  return shown?.lastShownDate === localDate(now) ? shown.count : 0;
}

/** The pinned line, else the most urgent blocker, else the tip that was seen least today. */
export function selectAdviceLine(
  firingRules: readonly AdviceLine[],
  state: AdviceState,
  now: Date,
): AdviceLine | null {
  if (state.pinnedLine) return state.pinnedLine;
  const open = firingRules
    .filter(({ id }) => !state.dismissed.includes(id))
    .toSorted((a, b) => a.priority - b.priority);
  const blocker = open.find(({ id, kind }) => kind === 'blocker' && id !== ALL_SET);
  if (blocker) return blocker;

  const shown = ({ id }: AdviceLine) => impressionsOn(now, state, id);
  const tips = open.filter(({ kind }) => kind === 'education');
  const fresh = tips.filter((tip) => shown(tip) < IMPRESSION_SOFT_CAP);
  return (fresh.length > 0 ? fresh : tips).toSorted((a, b) => shown(a) - shown(b))[0] ?? null;
}

export function getAdviceLine(
  workspaceId: string,
  now = new Date(),
  { kind }: { kind?: AdviceLine['kind'] | undefined } = {},
): AdviceLine | null {
  // Home's own questions come first, and ask for much of the same.
  if (kind === 'education' && buildSetupCards(workspaceId).length > 0) return null;
  const state = getAdviceState(workspaceId);
  if (kind && state.pinnedLine?.kind !== kind) delete state.pinnedLine;
  return selectAdviceLine(getRankedActions(workspaceId, kind), state, now);
}

export function recordImpression(workspaceId: string, id: string, now = new Date()): AdviceState {
  const state = getAdviceState(workspaceId);
  const shown = { count: impressionsOn(now, state, id) + 1, lastShownDate: localDate(now) };
  return storeState(workspaceId, { ...state, impressions: { ...state.impressions, [id]: shown } });
}

/** For good. A pin on the line goes too, or the line would stay in view. */
export function dismissAdvice(workspaceId: string, id: string): void {
  const state = getAdviceState(workspaceId);
  if (state.pinnedLine?.id === id) delete state.pinnedLine;
  storeState(workspaceId, { ...state, dismissed: [...new Set([...state.dismissed, id])] });
}

/** The most urgent blocker, dismissed or not. */
export const getNextAction = (workspaceId: string): AdviceLine & { stage?: WorkspaceStage } =>
  getRankedActions(workspaceId, 'blocker')[0] ?? {
    id: ALL_SET,
    kind: 'blocker',
    headline: "You're all set",
    body: 'nothing pressing right now',
    actionLabel: 'Open chat',
    href: '/',
    icon: 'Sparkles',
    priority: 99,
    stage: getWorkspaceStage(workspaceId),
  };
