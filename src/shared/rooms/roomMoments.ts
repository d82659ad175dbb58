import type { AppVerdict } from './cardParts.ts';
import type { ProgramWorkSessionStatus } from './reviews/session.ts';
import type { RoomBackgroundStop } from './roomBackground.ts';
import type { RoomFirstUseKey } from './roomSetup.ts';

export type MomentDoorKind =
  | 'navigate'
  | 'prefill'
  | 'review_more'
  | 'dismiss_status'
  | 'open_sources'
  | 'open_panel'
  | 'resume_background'
  | 'open_activity'
  | 'dismiss_background'
  | 'recheck_sources'
  | 'dismiss_sources'
  | 'bid'
  | 'pass'
  | 'deprecate'
  | 'decline_ask'
  | 'enable_schedule'
  | 'skip_setup'
  | 'save_setup_input'
  | 'save_pack_key'
  | 'grant_web_access'
  | 'decline_web_access';

/** Something that the owner can do from a moment. Which of the optional fields it has depends on its kind. */
export interface MomentDoor {
  id: string;
  label: string;
  kind: MomentDoorKind;
  tone?: 'primary' | 'ghost' | 'link';
  href?: string;
  text?: string;
  panel?: 'about' | 'direvi' | 'crew' | 'advanced';
  problemKey?: string;
  stopKey?: string;
  runId?: string;
  packId?: string;
  opportunityId?: string;
  entityId?: string;
  firstUseKey?: RoomFirstUseKey;
  responsibilityId?: string;
  inputName?: string;
  placeholder?: string;
  /** The button's words when the answer also starts the first run. */
  runLabel?: string;
}

export interface ReviewDigestFacts {
  readCoverage: { read: number; total: number } | null;
  needsYou: { title: string; workItemId: string; reasonKey: string }[];
  senders: { actor: string; count: number; summary: string }[];
  /** By the reason's label. */
  clearedByReason: Record<string, number>;
  boundary: string | null;
}

/** The facts that a moment speaks of; each type has its own few. */
export interface MomentPayload extends Partial<ReviewDigestFacts> {
  staged?: number;
  stagedBySource?: { source: string; staged: number }[];
  found?: number;
  searchedRuns?: number;
  top?: {
    title: string;
    score: number | null;
    deadline: string | null;
    agency: string | null;
    dedupKey: string | null;
  };
  rejected?: number;
  bar?: number;

  playbookName?: string;
  error?: string;

  eventKind?: 'candidates' | 'rule_confirmed' | 'rule_dropped' | 'impact';
  candidateCount?: number;
  entityName?: string;
  entityId?: string;
  impact?: { count: number; title: string; before: number | null; after: number };

  reviewSummary?: string;
  reviewNarrative?: string;
  reviewStatus?: ProgramWorkSessionStatus;
  reviewed?: number;
  needsUser?: number;
  cleared?: number;

  step?:
    | 'web_access'
    | 'pack_input'
    | 'source'
    | 'goal'
    | 'priorities'
    | 'direvi'
    | 'app_problem'
    | 'background_stopped'
    | 'held_work'
    | 'sources_blocked';
  question?: string;
  sourceLabel?: string;
  /** In words: "every weekday". */
  schedule?: string;
  /** What the last run of it cost, such as "$0.35". */
  cost?: string;
  webAccess?: { title: string; reason: string };
  appProblem?: {
    reason: AppVerdict['reason'];
    subject: string;
    count: number;
    since: string;
    onCard: boolean;
  };
  sourcesBlocked?: { reason: string | null; sources: string[] };
  background?: { kind: RoomBackgroundStop['kind']; reason: string; sourceLabel?: string };
}

/** A note in which a room tells the owner what it has been doing. Composed anew each time, under the same id. */
export interface RoomMoment {
  id: string;
  type:
    | 'scan_progress'
    | 'scan_result'
    | 'exception'
    | 'receipt'
    | 'review_result'
    | 'setup_ask'
    | 'direvi_ask'
    | 'invite';
  at: string;
  /** The run whose review it digests: the run's own reply would tell the same once more. */
  reviewRunId?: string;
  persona: string;
  text: string;
  /** Shown in place of `text`. */
  voicedText?: string;
  doors: MomentDoor[];
  payload: MomentPayload;
}

export const reviewMomentId = (workSessionId: string): string => `review:${workSessionId}`;

/** Where a program checks its source itself. */
export const firstRunMomentId = (what: 'start' | 'done', programId: string): string =>
  `module-first-run:${what}:${programId}`;

export const hasReviewDigest = ({ type, payload }: RoomMoment): boolean =>
  type === 'review_result' && payload.needsYou !== undefined;

export function programScheduleLabel(schedule: string | null | undefined): string {
  const cron = schedule ?? '';
  const minutes = /^\*\/(\d+) \* \* \* \*$/.exec(cron)?.[1];
  if (minutes) return `every ${minutes} minutes`;
  const hours = /^0 \*\/(\d+) \* \* \*$/.exec(cron)?.[1];
  if (hours) return `every ${hours} hours`;
  if (/^\d+ \d+ \* \* \*$/.test(cron)) return 'every day';
  return /^\d+ \d+ \* \* 1-5$/.test(cron) ? 'every weekday' : 'on its schedule';
}
