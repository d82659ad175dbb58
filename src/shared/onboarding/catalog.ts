/*
 * Holds the tables of use cases and roles that onboarding offers, and works out which of an
 * owner's priorities can be started with the sources now connected. A priority is an id: either
 * one from `USE_CASES` or a custom one, for which the lookups fall back to a default instead of
 * failing. `planFirstRun` takes the first few ids and asks `isRunnable` about each, which goes
 * from the id to its dependency and from there to the sources that meet it. Nothing here changes
 * state, so the functions can be called in any order.
 */
import { customPriorityLabel, isCustomPriority } from '../priorities.ts';

/** What a priority needs before it can be worked on. */
export type Dependency = 'none' | 'email' | 'calendar' | 'sources' | 'data' | 'custom';
/**
 * Keyed by source id, such as 'gmail'. A missing key counts as not connected, the same as false.
 */
export type ConnectedSources = Record<string, boolean>;

/**
 * Entries are known elsewhere by `id`: roles suggest them by it, and priorities store it. Each
 * entry in the table has either a `pack` or an `opening`, though the type does not enforce this.
 */
export interface UseCase {
  id: string;
  icon: string;
  label: string;
  desc: string;
  dep: Dependency;
  /** The ready-made program that serves it. */
  pack?: string;
  /** How the owner may begin to ask for it, where no program does. */
  opening?: string;
}

// Labels become the mission, which is searched for the packs' keywords: one without a pack must hold none.
// prettier-ignore
export const USE_CASES: readonly UseCase[] = [
  { id: 'inbox', icon: 'inbox', label: 'Inbox triage', desc: 'Only the mail that needs you.', dep: 'email', pack: 'email-triage' },
  { id: 'stocks', icon: 'trend', label: 'Stock briefs', desc: 'What you hold, every morning.', dep: 'data', pack: 'stock-watch' },
  { id: 'rfp', icon: 'landmark', label: 'Government contracts', desc: 'Open bids that fit what you sell.', dep: 'data', pack: 'federal-rfp' },
  { id: 'books', icon: 'calculator', label: 'Bookkeeping', desc: 'Plain answers from QuickBooks.', dep: 'data', pack: 'quickbooks-accountant' },
  { id: 'weekly-brief', icon: 'newspaper', label: 'Weekly briefs', desc: 'What happened, what is next.', dep: 'sources', opening: 'Write a short brief of what happened this week and what is next.' },
  { id: 'meetings', icon: 'calendar', label: 'Meeting prep', desc: 'Who is coming and what to ask.', dep: 'calendar', opening: 'Prepare me for my next meeting with ' },
  { id: 'competitors', icon: 'telescope', label: 'Competitor tracking', desc: 'Their news, prices and launches.', dep: 'none', opening: 'Find out what is new at ' },
  { id: 'prospects', icon: 'target', label: 'Prospect research', desc: 'Know a company before you call.', dep: 'none', opening: 'Tell me what to know before I call ' },
  { id: 'content', icon: 'pen', label: 'Posts and articles', desc: 'First drafts in your own voice.', dep: 'none', opening: 'Write the first draft of a post about ' },
  { id: 'procedures', icon: 'checklist', label: 'Team procedures', desc: 'Checklists that others can follow.', dep: 'sources', opening: 'Write a checklist that others can follow for ' },
];

// prettier-ignore
export const ROLES = [
  { id: 'founder', icon: 'store', label: 'Business owner', does: 'Keeping it all running from day to day', suggests: ['weekly-brief', 'competitors'] },
  { id: 'operations', icon: 'checklist', label: 'Operations lead', does: 'Keeping the work on track', suggests: ['procedures', 'weekly-brief'] },
  { id: 'sales', icon: 'target', label: 'Sales lead', does: 'Finding and winning customers', suggests: ['prospects', 'meetings'] },
  { id: 'marketing', icon: 'megaphone', label: 'Marketing lead', does: 'Getting the word out', suggests: ['content', 'competitors'] },
  { id: 'finance', icon: 'calculator', label: 'Finance lead', does: 'Looking after the money', suggests: ['weekly-brief'] },
  { id: 'consultant', icon: 'briefcase', label: 'Consultant', does: 'Advising several clients at once', suggests: ['meetings', 'prospects'] },
] as const;

/**
 * The keys are widened from the literal role ids to string, so a role of unknown origin can be
 * looked up without a cast; an unlisted one gives undefined.
 */
const byRole = <Value>(pick: (role: (typeof ROLES)[number]) => Value): ReadonlyMap<string, Value> =>
  new Map(ROLES.map((role) => [role.id, pick(role)]));

export const ROLE_LABEL = byRole<string>(({ label }) => label);
export const ROLE_DOES = byRole<string>(({ does }) => does);
const SUGGESTIONS = byRole<readonly string[]>(({ suggests }) => suggests);

/** None has a pack: a suggestion joins the priorities unasked, and a pack would displace what the owner picked. */
export const suggestedFor = (role = ''): readonly string[] => SUGGESTIONS.get(role) ?? [];

export const findUseCase = (id: string): UseCase | undefined => USE_CASES.find((one) => one.id === id);

/**
 * Custom ids are tested first, since the table does not hold them. An id that is neither custom
 * nor listed is shown as it stands: 'rfp' gives "Government contracts", and an unlisted 'abc'
 * gives "abc".
 */
export const priorityLabel = (id: string): string =>
  isCustomPriority(id) ? customPriorityLabel(id) : (findUseCase(id)?.label ?? id);

/**
 * An id missing from the table counts as 'custom', whether or not it has the form of a custom
 * priority.
 */
export const depOf = (id: string): Dependency => findUseCase(id)?.dep ?? 'custom';

/**
 * One connected source from a list is enough. An empty list can never be met, so 'data' and
 * 'custom' always end up needing set-up. The Record type makes a new dependency fail to compile
 * until it has a list here.
 */
const SERVED_BY: Record<Exclude<Dependency, 'none'>, readonly string[]> = {
  email: ['gmail', 'outlook'],
  calendar: ['gcal', 'ocal'],
  sources: ['gmail', 'outlook', 'gcal', 'ocal', 'slack', 'pasted', 'notes'],
  data: [],
  custom: [],
};

export function isRunnable(id: string, connected: ConnectedSources): boolean {
  const dep = depOf(id);
  // 'none' has to be tested first: it has no entry in `SERVED_BY`, and an empty list there would
  // mean the opposite. With { gmail: true }, 'inbox' can run and 'meetings' cannot, as that needs
  // 'gcal' or 'ocal'.
  return dep === 'none' || SERVED_BY[dep].some((source) => connected[source]);
}

export const FIRST_RUN_TOP_N = 3;

/**
 * Both lists keep the owner's order. With { gmail: true }, the priorities rfp, competitors, inbox,
 * content give competitors and inbox as runnable and rfp as needing 'data'; content is fourth, so
 * it appears in neither.
 */
export function planFirstRun(
  priorities: readonly string[],
  connected: ConnectedSources,
  topN = FIRST_RUN_TOP_N,
): { runnable: string[]; needsSetup: { id: string; dep: Dependency }[] } {
  // The cut comes before the split, so a later priority does not move up when an earlier one still
  // needs set-up.
  const top = priorities.slice(0, topN);
  return {
    runnable: top.filter((id) => isRunnable(id, connected)),
    needsSetup: top.filter((id) => !isRunnable(id, connected)).map((id) => ({ id, dep: depOf(id) })),
  };
}
