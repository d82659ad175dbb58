import type { PlaybookIssue, PlaybookReport } from '#main/contracts/playbookChecks.ts';
import type { Resolution } from '../dependencies/dependencyReport.ts';
import { isRefused } from '../refusal.ts';
import type { RunPreparationRequest } from '../request.ts';
import { VALIDATOR_CODES, type DependencyCode } from './validatorCodes.ts';

/** The findings of the playbook check, in the form of the dependency report. */
export interface TranslatedReport {
  resolutions: Resolution[];
  uncovered: { code: string; vocabulary: 'playbook_validator'; gapReason: string; message: string }[];
  /** What is not about dependencies. */
  excluded: { code: string; signalClass: string }[];
  /** The check refuses the run. */
  blocks: boolean;
  /** Findings that refuse the run and have nothing to compare them with. */
  blockingUntranslated: string[];
}

export function fromValidationReport(
  report: PlaybookReport,
  { mode, force = false }: Pick<RunPreparationRequest, 'mode' | 'force'>,
): TranslatedReport {
  const translated: TranslatedReport = {
    resolutions: [],
    uncovered: [],
    excluded: [],
    blocks: isRefused(report, { mode, force }),
    blockingUntranslated: [],
  };
  for (const issue of [...report.errors, ...report.warnings, ...report.info]) {
    const { code, severity, message } = issue;
    const mapping = Object.hasOwn(VALIDATOR_CODES, code) ? VALIDATOR_CODES[code] : undefined;
    if (!mapping) continue;
    const blocks = severity === 'error' || (severity === 'warning' && mode === 'interactive' && !force);
    if (mapping.signalClass === 'dependency') {
      const subject = subjectOf(issue, mapping);
      const { kind, status, reasonCode, remediation } = mapping;
      translated.resolutions.push({
        dependencyId: `${kind}:${subject}`,
        kind,
        subject,
        status,
        severity: blocks ? 'blocking' : severity === 'info' ? 'info' : 'degrading',
        reasonCode,
        message,
        remediation: { action: remediation, target: subject },
        evidenceFreshness: 'persisted',
      });
      continue;
    }
    if (blocks) translated.blockingUntranslated.push(code);
    if (mapping.signalClass === 'uncovered') {
      const { gapReason } = mapping;
      translated.uncovered.push({ code, vocabulary: 'playbook_validator', gapReason, message });
    } else {
      translated.excluded.push({ code, signalClass: mapping.signalClass });
    }
  }
  return translated;
}

function subjectOf({ target, fix, code }: PlaybookIssue, { kind }: DependencyCode): string {
  switch (target?.type) {
    case 'agent':
    case 'connection':
      return target.id;
    case 'tool':
      return target.name;
    case 'input':
      return target.paramId;
    case 'step':
      return target.stepId;
    case undefined:
      return (fix && 'focus' in fix && fix.focus) || `${kind}:${code}`;
  }
}
