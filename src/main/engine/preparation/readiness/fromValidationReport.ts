/*
 * Rewrites the findings of the playbook check as resolutions of the dependency report, so that the
 * two can be compared. Each finding is looked up by code: dependency findings become resolutions,
 * those the dependency report can't make are listed as uncovered, and those about content or plan
 * are set aside. Whether the run is refused comes from isRefused over the whole report and not
 * from the findings that could be translated.
 */
import type { PlaybookIssue, PlaybookReport } from '#main/contracts/playbookChecks.ts';
import type { RemediationAction, Resolution } from '../dependencies/dependencyReport.ts';
import type { ProbedHealth } from '../dependencies/probes.ts';
import { CONNECTION_HEALTH } from '../dependencies/resolveConnection.ts';
import { isRefused } from '../refusal.ts';
import type { RunPreparationRequest } from '../request.ts';

interface DependencyCode {
  signalClass: 'dependency';
  kind: Resolution['kind'];
  status: Resolution['status'];
  reasonCode: string;
  remediation: RemediationAction;
}

type CodeClass =
  | DependencyCode
  /** A check that the dependency report can't make. */
  | { signalClass: 'uncovered'; gapReason: string }
  | { signalClass: 'content' | 'plan' };

const connection = (health: ProbedHealth): DependencyCode => {
  // Status, reason code and action come from the table that resolveConnection.ts exports, so a
  // connection finding carries that table's words and a change there reaches this side too.
  const { status, reasonCode, action } = CONNECTION_HEALTH[health];
  return { signalClass: 'dependency', kind: 'connection', status, reasonCode, remediation: action };
};

const dependency = (
  kind: Resolution['kind'],
  status: Resolution['status'],
  reasonCode: string,
  remediation: RemediationAction,
): DependencyCode => ({ signalClass: 'dependency', kind, status, reasonCode, remediation });

const uncovered = (gapReason: string) => ({ signalClass: 'uncovered', gapReason }) as const;

/** What each finding of the playbook check says in the words of the dependency report. */
const VALIDATOR_CODES: Readonly<Record<string, CodeClass>> = {
  'agent-not-found': uncovered('The manifest names no agent.'),
  'no-agent-resolvable': uncovered('The manifest names no agent.'),
  'connection-healthy': connection('healthy'),
  'connection-needs-reauth': connection('needs_reauth'),
  'connection-error': connection('error'),
  'connection-disconnected': connection('disconnected'),
  'connection-degraded': connection('degraded'),
  'tool-unresolved': dependency('tool', 'missing', 'tool_unavailable', 'connect'),
  'tool-connection-missing': dependency('tool', 'missing', 'tool_unavailable', 'connect'),
  'tool-withdrawn': dependency('tool', 'missing', 'tool_unavailable', 'connect'),
  'tool-switched-off': uncovered('The probes do not read which tools the owner has switched off.'),
  'credential-missing': dependency('credential', 'missing', 'credential_missing', 'add_credential'),
  'credential-unreadable': dependency('credential', 'invalid', 'credential_undecryptable', 'add_credential'),
  'input-value-missing': dependency('input', 'missing', 'input_required_unattended', 'supply_input'),
  'input-needs-owner': dependency('input', 'missing', 'input_required_unattended', 'supply_input'),
  'input-name-repeated': { signalClass: 'content' },
  'playbook-empty': { signalClass: 'content' },
  'plan-outdated': { signalClass: 'plan' },
};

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
  // isRefused also sees findings whose code the table lacks. An error with an unknown code
  // therefore leaves the lists empty and blocks true.
  const translated: TranslatedReport = {
    resolutions: [],
    uncovered: [],
    excluded: [],
    blocks: isRefused(report, { mode, force }),
    blockingUntranslated: [],
  };
  for (const issue of [...report.errors, ...report.warnings, ...report.info]) {
    const { code, severity, message } = issue;
    // The lookup takes own keys only; a code such as 'constructor' would otherwise find a member
    // inherited from Object.
    const mapping = Object.hasOwn(VALIDATOR_CODES, code) ? VALIDATOR_CODES[code] : undefined;
    if (!mapping) continue;
    // A warning blocks just where somebody starts the run and hasn't forced it: interactive
    // blocks, while interactive with force or unattended only degrades. This has to stay in step
    // with isRefused, or blocks and the severities below would tell different stories.
    const blocks = severity === 'error' || (severity === 'warning' && mode === 'interactive' && !force);
    if (mapping.signalClass === 'dependency') {
      // The subject has to be named as the dependency report names it, since the comparison
      // matches on kind and subject.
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
    // Content and plan findings can land here too: 'playbook-empty' as an error goes into this
    // list and into excluded. Repeated codes stay repeated until compareReadiness.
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
      // With no target, the focus of the fix is used, and if that is absent or empty, a name built
      // from the code. 'credential-missing' then has the subject 'credential:credential-missing',
      // so two such findings can't be told apart.
      return (fix && 'focus' in fix && fix.focus) || `${kind}:${code}`;
  }
}
