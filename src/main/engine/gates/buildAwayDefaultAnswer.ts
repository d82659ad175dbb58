/*
 * Works out, from a panel's type and props, a JSON answer that stands in for an absent owner. It
 * draws on preselected items, prefilled values or the option marked as recommended, and adds marks
 * that show it was resolved automatically. Props arrive untyped, so the helpers at the end turn a
 * wrong shape into an empty list or record instead of throwing.
 */
import { isRecord } from '#shared/isRecord.ts';
import { AWAY_AUTO_RESOLVED_MARKER, AWAY_NOTE } from '../constants.ts';

/**
 * The mark must come last: "L (Recommended)" matches, "(recommended) L" does not.
 */
const RECOMMENDED_RE = /\(\s*recommended\s*\)\s*$/i;

const NO_RECOMMENDATION =
  'No answer — the user is away. Proceed with your best-judgment default and state the assumption in your reply.';

const marks = { autoResolved: AWAY_AUTO_RESOLVED_MARKER, note: AWAY_NOTE };

/** The answer of a question to an owner who is away. Null when nobody but the owner may answer it. */
export function buildAwayDefaultAnswer(panelType: string, props: Record<string, unknown>): string | null {
  switch (panelType) {
    case 'confirmation':
    case 'tool_approval':
    case 'credential_egress_approval':
      return null;
    case 'multi_select':
      return JSON.stringify({ selected: listOf(props.preselected), ...marks });
    case 'form':
      return JSON.stringify(formDefaults(props));
    case 'rich_form':
      return JSON.stringify({ values: recordOf(props.values), ...marks });
    default:
      return JSON.stringify({ answer: recommendedOption(props.options) ?? NO_RECOMMENDATION, ...marks });
  }
}

function formDefaults(props: Record<string, unknown>): Record<string, unknown> {
  // Copied, so that filling in defaults leaves the panel's own props unchanged.
  const values = { ...recordOf(props.values) };
  const unansweredRequired: string[] = [];
  for (const field of listOf(props.fields)) {
    if (!isRecord(field) || typeof field.key !== 'string' || hasValue(values[field.key])) continue;
    // For a select with "S" and "L (recommended)" the value becomes "L (recommended)", mark
    // included. Without such an option a required field is reported as unanswered, and an optional
    // one is left out.
    const choice = field.type === 'select' ? recommendedOption(field.options) : undefined;
    if (choice !== undefined) values[field.key] = choice;
    else if (field.required === true) unansweredRequired.push(field.key);
  }
  const { autoResolved, note } = marks;
  return { ...values, autoResolved, unansweredRequired, note };
}

const recommendedOption = (options: unknown): string | undefined =>
  listOf(options).find((option) => typeof option === 'string' && RECOMMENDED_RE.test(option)) as
    | string
    | undefined;

/**
 * 0 and false count as filled in.
 */
const hasValue = (value: unknown): boolean => value !== undefined && value !== null && value !== '';
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
