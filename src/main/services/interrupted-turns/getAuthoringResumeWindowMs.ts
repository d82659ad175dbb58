const MINUTE_MS = 60_000;
const DEFAULT_RESUME_WINDOW_MS = 60 * MINUTE_MS;
const LONGEST_RESUME_WINDOW_MS = 6 * 60 * MINUTE_MS;

/** How old a planner's turn may be to be started again. */
export function getAuthoringResumeWindowMs(): number {
  const lever = process.env.TAVRIN_AUTHORING_RESUME_WINDOW_MS;
  const asked = lever ? Number(lever) : Number.NaN;
  if (!Number.isFinite(asked)) return DEFAULT_RESUME_WINDOW_MS;
  return Math.min(Math.max(asked, MINUTE_MS), LONGEST_RESUME_WINDOW_MS);
}
