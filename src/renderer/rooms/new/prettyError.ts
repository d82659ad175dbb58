import { isRecord } from '#shared/isRecord.ts';

const LABELS = new Map([
  ['persona.name', 'Colleague name'],
  ['persona.role', 'Colleague role'],
  ['name', 'Room name'],
  ['roomHandle', 'Room handle'],
  ['goalText', 'Goal'],
  ['guardrailsText', 'Guardrails'],
  ['criteriaGuideline', 'Criteria rules'],
  ['firstWorkflowIntent', 'First workflow'],
]);

function describeIssue(issue: unknown): string {
  const { path, message } = isRecord(issue) ? issue : {};
  const field = Array.isArray(path) ? path.join('.') : '';
  return `${LABELS.get(field) ?? (field || 'Input')}: ${typeof message === 'string' ? message : 'invalid'}`;
}

/** Input that was refused arrives as the JSON list of its issues; any other message is a sentence already. */
export function prettyError(message: string): string {
  try {
    const issues: unknown = JSON.parse(message);
    return Array.isArray(issues) && issues.length > 0 ? issues.map(describeIssue).join(' · ') : message;
  } catch {
    return message;
  }
}
