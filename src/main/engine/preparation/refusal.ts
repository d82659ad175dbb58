import type { PlaybookReport } from '#main/contracts/playbookChecks.ts';
import { ServiceError } from '#main/lib/index.ts';
import type { RunPreparationRequest } from './request.ts';

/** Errors refuse every run; warnings only one that somebody starts by hand without having seen them. */
export const isRefused = (
  { errors, warnings }: Pick<PlaybookReport, 'errors' | 'warnings'>,
  { mode, force }: Pick<RunPreparationRequest, 'mode' | 'force'>,
): boolean => errors.length > 0 || (warnings.length > 0 && mode === 'interactive' && !force);

/** Whoever catches it reads the kind and the whole report from its cause. */
export function refusal(report: PlaybookReport): ServiceError {
  const kind = report.errors.length > 0 ? 'validation-errors' : 'validation-warnings';
  return new ServiceError('PRECONDITION_FAILED', summarizeReport(kind, report), { cause: { kind, report } });
}

export function summarizeReport(
  kind: 'validation-errors' | 'validation-warnings',
  { errors, warnings }: Pick<PlaybookReport, 'errors' | 'warnings'>,
): string {
  if (kind === 'validation-errors') {
    const first = errors[0]?.message ?? 'unknown issue';
    return errors.length === 1 ? first : `${errors.length} issues block this run: ${first}`;
  }
  const first = warnings[0]?.message ?? 'unknown warning';
  return warnings.length === 1 ? `Warning: ${first}` : `${warnings.length} warnings: ${first}`;
}
