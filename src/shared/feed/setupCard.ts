/** The questions of a workspace's first run, in the order in which Home asks them. */
export const STEP_ORDER = [
  'model_key',
  'hero',
  'first_run',
  'confirm_facts',
  'role',
  'certifications',
  'deal_band',
  'geography_runway',
  'digest',
  'connect_email',
  'import_notes',
  'tour',
] as const;
export type SetupCardStep = (typeof STEP_ORDER)[number];

/** How the first search for bids stands. */
export interface FirstRunSnapshot {
  runId: string;
  running: boolean;
  phase: 'searching' | 'scoring' | null;
  found: number;
  startTime: string;
  succeeded: boolean;
  /** The largest first. */
  perSource?: { sourceId: string; staged: number }[];
}

/** Something found out about the company that the owner has yet to confirm. */
export interface CandidateFact {
  entityId: string;
  categoryKey: string;
  name: string;
  note: string | null;
}

export interface SetupCardDetails {
  step: SetupCardStep;
  firstRun?: FirstRunSnapshot;
  candidates?: CandidateFact[];
  /** The pack whose morning scan the card offers. */
  packId?: string;
}
