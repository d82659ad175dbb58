/** How an opportunity reads on the screen. */
import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import { daysLeft, formatFieldValue } from '#renderer/cards/formatFieldValue.ts';
import type { StatusVariant } from '#renderer/ui/StatusPill.tsx';
import { countOf } from '#shared/countOf.ts';
import { textOf } from '#shared/isRecord.ts';
import { opportunityFit, type RfpBucketId, type RfpStage } from '#shared/rfp/index.ts';

export type Opportunity = inferRouterOutputs<AppRouter>['rfp']['listOpportunities'][number];

export const RFP_ROOM = '/programs/rfp';
export const OPPORTUNITIES = `${RFP_ROOM}/opportunities`;
/**
 * The id is encoded, so that a slash or a question mark in it cannot change the route.
 */
export const opportunityPath = (id: string): string => `${OPPORTUNITIES}/${encodeURIComponent(id)}`;

const URGENT_DAYS = 7;

interface Status {
  label: string;
  variant: StatusVariant;
}

/**
 * The Record type makes a new stage fail to compile until it has a label here.
 */
export const STAGE_STATUS: Record<RfpStage, Status> = {
  discovered: { label: 'New', variant: 'neutral' },
  evaluating: { label: 'Evaluating', variant: 'neutral' },
  qualified: { label: 'Qualified', variant: 'info' },
  pursuing: { label: 'Pursuing', variant: 'info' },
  drafting: { label: 'Drafting', variant: 'info' },
  review: { label: 'In review', variant: 'warning' },
  submitted: { label: 'Submitted', variant: 'success' },
  won: { label: 'Won', variant: 'success' },
  lost: { label: 'Lost', variant: 'neutral' },
  rejected: { label: 'Passed', variant: 'neutral' },
};

export const BUCKET_LABELS: Record<RfpBucketId, string> = {
  new: 'New',
  inprogress: 'In progress',
  submitted: 'Submitted',
};

/**
 * Empty parts vanish together with their separator, which lets callers write a condition && text
 * for a part that may be absent.
 */
const joined = (parts: (string | false | null | undefined)[]) => parts.filter(Boolean).join(' · ');
const valueOf = ({ estimatedValue }: Opportunity) => formatFieldValue(estimatedValue, 'currency');
/**
 * Reads as a date and a remainder, such as "Mar 5, 2026 · 3 days left". deadlineLine splits it at
 * that separator, so the two must keep the same one.
 */
const daysLeftText = ({ responseDeadline }: Opportunity) => formatFieldValue(responseDeadline, 'days_left');

/** Only its product fit has been judged, and the notice itself not confirmed. */
export const isProvisional = ({ payload }: Opportunity): boolean => payload.evidenceStatus === 'partial';

/** The day that a listing names, which nobody has confirmed. */
function reportedDay({ payload }: Opportunity): string | undefined {
  const value = payload.reportedResponseDeadline;
  // Takes "2026-03-05" from "2026-03-05T17:00:00Z", and nothing from "2026-03-05 or so".
  const day = typeof value === 'string' ? /^(\d{4}-\d\d-\d\d)(?:T|$)/.exec(value)?.[1] : undefined;
  // Without a day this parses an empty string, which gives NaN. That has to be tested before
  // toISOString, which throws on an invalid date. A bare day is parsed as UTC, so a real one comes
  // back from toISOString unchanged in every time zone.
  const time = Date.parse(day ?? '');
  // The 30th of February is read as a day in March.
  return Number.isNaN(time) || new Date(time).toISOString().slice(0, 10) !== day ? undefined : day;
}

function reportedRfpDueLabel(opportunity: Opportunity): string | undefined {
  const day = reportedDay(opportunity);
  // Stays undefined without a day, so that callers can fall back with ??.
  return day && `Due ${day} (provider-reported; confirm with issuer)`;
}

export function deadlineLine(opportunity: Opportunity): string {
  const { responseDeadline } = opportunity;
  // Undefined when there is no remainder to show; the line then falls back to the reported day and
  // at last to "Deadline unknown".
  const left = daysLeftText(opportunity).split(' · ')[1];
  if (left) return `Due ${formatFieldValue(responseDeadline, 'date')} · ${left}`;
  return reportedRfpDueLabel(opportunity) ?? 'Deadline unknown';
}

/**
 * The confirmed deadline goes first and the reported day only fills its place, so the two are
 * never mixed.
 */
const daysToRespond = (opportunity: Opportunity) =>
  daysLeft(opportunity.responseDeadline ?? reportedDay(opportunity) ?? null);

/**
 * A day that is only reported counts too, in step with the pill.
 */
export const hasDeadline = (opportunity: Opportunity): boolean => daysToRespond(opportunity) !== undefined;

/**
 * With 3 days to a reported deadline the label is "3 days left, unconfirmed", in the warning
 * variant. Zero and negative days both read "Due", and they are urgent as well, since only the
 * upper limit of 7 is tested.
 */
export function deadlinePill(opportunity: Opportunity): Status {
  const { responseDeadline } = opportunity;
  const days = daysToRespond(opportunity);
  if (days === undefined) return { label: 'No deadline', variant: 'neutral' };
  const left = days <= 0 ? 'Due' : `${countOf(days, 'day')} left`;
  const label = responseDeadline ? left : `${left}, unconfirmed`;
  return { label, variant: days <= URGENT_DAYS ? 'warning' : 'neutral' };
}

export function rfpDetailLine(opportunity: Opportunity, bucket: RfpBucketId | undefined): string {
  // The score is compared with null and not tested for truth, so that a fit of 0 still shows as
  // "0%".
  const { matchScore, payload, agency, responseDeadline } = opportunity;
  const scoreName = payload.relevancePolicyVersion === 'product-fit-v1' ? 'Product fit ' : '';
  // A reported day is shown only where no confirmed deadline exists, and its label carries its own
  // warning to confirm it.
  const due = responseDeadline ? daysLeftText(opportunity) : reportedRfpDueLabel(opportunity);
  return joined([
    matchScore !== null && `${scoreName}${matchScore}%`,
    isProvisional(opportunity) && 'Details unconfirmed',
    valueOf(opportunity),
    agency ?? textOf(payload.agency),
    bucket !== 'inprogress' && due,
  ]);
}

export const opportunitySubline = (opportunity: Opportunity): string =>
  joined([
    opportunity.matchScore !== null && `${opportunity.matchScore}%`,
    valueOf(opportunity),
    daysLeftText(opportunity),
    opportunity.verificationLevel === 'confirmed' && 'Verified',
  ]);

/**
 * A confirmed deadline is shown for any opportunity. Without one, only a provisional opportunity
 * gets the longer deadline line, which may say that the deadline is unknown.
 */
export const listSubline = (opportunity: Opportunity): string =>
  joined([
    isProvisional(opportunity) && 'Potential match · product fit',
    opportunity.agency,
    valueOf(opportunity),
    daysLeftText(opportunity) || (isProvisional(opportunity) && deadlineLine(opportunity)),
  ]);

/**
 * Unjudged stands below a fit of 0, so it sorts last and never passes as a strong fit.
 */
export const fitOf = (opportunity: Opportunity): number => opportunityFit(opportunity) ?? -1;
