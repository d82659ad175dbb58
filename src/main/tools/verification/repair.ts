/*
 * Turns the issues of a verification into what follows from them: a hint by which the model
 * rewrites its text, or warnings that go along with a text that is stored all the same. Each issue
 * is copied with a mark, `repair_failed` or `downgraded`, that says which way it went, and earlier
 * warnings stay in front. Only the way after failed repairs changes the text.
 */
import { createLogger } from '#main/log/index.ts';
import { isStrippableUrl, stripUrl } from '../evidence/urlsInText.ts';
import type { VerificationIssue, VerificationResult, VerificationWarning } from './findings.ts';

const log = createLogger('output-verification');

function describeIssue(issue: VerificationIssue): string {
  switch (issue.kind) {
    case 'fabricated_url':
      return `URL not found in evidence: ${issue.url}`;
    case 'unresolved_citation':
      return `[cite:${issue.index}] has no matching entry in the citations array`;
    case 'format_mismatch':
      return `Format mismatch: ${issue.detail}`;
  }
}

/** Tells the model what to change before it calls the output tool again. */
export function buildRepairHint({ issues }: VerificationResult): string {
  // Mixed issues get both instructions, since `some` is true and `every` is not; an empty list
  // gets neither.
  const isFormat = ({ kind }: VerificationIssue) => kind === 'format_mismatch';
  return [
    'The artifact could not be saved because of the following issues:',
    ...issues.map((issue) => `- ${describeIssue(issue)}`),
    '',
    ...(issues.some(isFormat)
      ? ['Fix: Rewrite the output to match the expected format and re-call the output tool.']
      : []),
    ...(issues.every(isFormat)
      ? []
      : [
          'Fix: Remove or replace fabricated URLs with ones from your evidence. Use `list_evidence` to see available sources. Add missing citation entries to the citations array. Then re-call the output tool.',
        ]),
  ].join('\n');
}

/** For when repairs failed: takes the made-up addresses out and keeps every issue as a warning. */
export function stripFabricatedUrlsToWarnings(result: VerificationResult, content: string) {
  const warnings: VerificationWarning[] = [...result.warnings];
  let stripped = content;
  let strippedCount = 0;
  for (const issue of result.issues) {
    // Comes before the checks below, so that an issue with nothing to strip is still reported.
    warnings.push({ ...issue, repair_failed: true });
    if (issue.kind !== 'fabricated_url' || !isStrippableUrl(issue.url)) continue;
    const without = stripUrl(stripped, issue.url);
    // An unchanged text means that the address was not found in it. The count therefore goes up
    // once for an issue that changed the text, however many places its address stood in.
    if (without === stripped) continue;
    stripped = without;
    strippedCount++;
    log.warn({ url: issue.url }, 'stripped fabricated URL from artifact content (repair failed)');
  }
  return { content: stripped, warnings, strippedCount };
}

/** It serves callers that store the text all the same. */
export const downgradeIssuesToWarnings = ({
  issues,
  warnings,
}: VerificationResult): VerificationWarning[] => [
  ...warnings,
  ...issues.map((issue) => ({ ...issue, downgraded: true as const })),
];
