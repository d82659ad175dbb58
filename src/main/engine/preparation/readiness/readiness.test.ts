/*
 * Tests the comparison of the two checks, the translation behind it and the search for sources
 * that never answered. The inputs are plain objects made here: a finding built by issue goes
 * through report into fromValidationReport, and the result is compared with hand-made resolutions.
 * compareReadiness and findNeverSucceededSources are taken from recordParity.ts and
 * recordReadiness.ts.
 */
import { expect, it } from 'vitest';
import type { PlaybookIssue, PlaybookReport } from '#main/contracts/playbookChecks.ts';
import type { Resolution } from '../dependencies/dependencyReport.ts';
import { compareReadiness } from './recordParity.ts';
import { findNeverSucceededSources } from './recordReadiness.ts';
import { fromValidationReport } from './fromValidationReport.ts';

const issue = (code: string, severity: PlaybookIssue['severity'], fields = {}): PlaybookIssue => ({
  code,
  severity,
  message: code,
  ...fields,
});

/**
 * Findings are sorted into the three lists by their severity, and ok holds only without errors, so
 * a case states severities and nothing else about the report.
 */
function report(...issues: PlaybookIssue[]): PlaybookReport {
  const of = (severity: string) => issues.filter((found) => found.severity === severity);
  const found = { errors: of('error'), warnings: of('warning'), info: of('info') };
  const rest = { agent: null, toolAudit: { resolved: [] }, connectionHealth: { connections: [] } };
  return { ok: found.errors.length === 0, ...found, ...rest };
}

const blocked = (kind: Resolution['kind'], subject: string, reasonCode: string): Resolution => ({
  dependencyId: `${kind}:${subject}`,
  kind,
  subject,
  status: 'error',
  severity: 'blocking',
  reasonCode,
  message: '',
  remediation: { action: 'none' },
});

/**
 * The same connection serves once as an error and once as a warning. Both findings get the key
 * 'connection:mail', which is what blocked('connection', 'mail', 'r') has to match.
 */
const onMail = { target: { type: 'connection', id: 'mail' } };
const signIn = issue('connection-needs-reauth', 'error', onMail);
const offline = issue('connection-disconnected', 'warning', onMail);

// Each row gives the findings, the resolver's blockers, the verdict and then the reasons of the
// check alone, of the resolver alone and of both. In the first row the shared reason is the
// check's own code and not 'r', because shared reasons are read from its side.
it.each([
  [
    'both',
    [signIn],
    [blocked('connection', 'mail', 'r')],
    'agree_block',
    [[], [], ['connection_needs_reauth']],
  ],
  [
    'both, over different things',
    [signIn],
    [blocked('connection', 'crm', 'r')],
    'agree_block',
    [['connection_needs_reauth'], ['r'], []],
  ],
  ['only the resolver', [], [blocked('tool', 't', 'r')], 'resolver_only_block', [[], ['r'], []]],
  ['only the check', [offline], [], 'legacy_only_block', [['connection_disconnected'], [], []]],
  ['nobody', [issue('plan-outdated', 'info')], [], 'agree_allow', [[], [], []]],
])('%s would refuse the run', (_who, issues, resolutions, verdict, reasons) => {
  const compared = compareReadiness(fromValidationReport(report(...issues), { mode: 'interactive' }), {
    resolutions,
  });
  expect(compared.verdict).toBe(verdict);
  expect([compared.legacyOnlyReasons, compared.resolverOnlyReasons, compared.sharedReasons]).toEqual(reasons);
});

it('keeps what the resolver cannot find apart, and leaves out what nobody knows', () => {
  // The finding is there twice to show that the comparison lists its code once.
  const missing = [issue('agent-not-found', 'error'), issue('agent-not-found', 'error')];
  const unknown = issue('from-the-future', 'error');
  const translated = fromValidationReport(report(...missing, unknown), { mode: 'unattended' });
  expect(translated).toMatchObject({ blocks: true, resolutions: [], excluded: [] });
  expect(compareReadiness(translated, { resolutions: [] })).toMatchObject({
    verdict: 'legacy_only_block',
    legacyOnlyReasons: [],
    blockingUntranslated: ['agent-not-found'],
  });
  // Here the refusal rests on a code the table lacks, so blocks is the sole trace of it.
  expect(fromValidationReport(report(unknown), { mode: 'unattended' })).toMatchObject({
    blocks: true,
    blockingUntranslated: [],
  });
});

it('warnings count only where somebody starts the run without having seen them', () => {
  const blocks = (options: Parameters<typeof fromValidationReport>[1]) =>
    fromValidationReport(report(offline), options).blocks;
  expect(blocks({ mode: 'interactive' })).toBe(true);
  expect(blocks({ mode: 'interactive', force: true })).toBe(false);
  expect(blocks({ mode: 'unattended' })).toBe(false);
});

it('finds the subject of a finding wherever it stands', () => {
  // Severity 'info' is enough here, since such a finding still becomes a resolution and only its
  // subject matters.
  const subjectOf = (fields: object) =>
    fromValidationReport(report(issue('credential-missing', 'info', fields)), { mode: 'unattended' })
      .resolutions[0]?.subject;
  expect(subjectOf({ target: { type: 'tool', name: 't' } })).toBe('t');
  expect(subjectOf({ fix: { view: 'credentials', focus: 'bank' } })).toBe('bank');
  expect(subjectOf({ fix: { view: 'credentials' } })).toBe('credential:credential-missing');
});

it('finds sources that have never answered', () => {
  const source = {
    sourceTypeId: 'a',
    label: ' ',
    enabled: true,
    lastSuccess: null,
    lastError: ' No key\nat x ',
  };
  // One row for each reason to be left out: switched off, answered once, and an error of blanks
  // only. The first row stays, and its blank label gives way to the type id.
  const rows = [
    source,
    { ...source, enabled: false },
    { ...source, lastSuccess: 'once' },
    { ...source, lastError: ' ' },
  ];
  expect(findNeverSucceededSources(rows)).toEqual([{ sourceTypeId: 'a', label: 'a', error: 'No key' }]);
});
