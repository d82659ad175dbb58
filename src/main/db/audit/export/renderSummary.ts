/*
 * Turns an export's manifest into one Markdown text. Period, version, digest, record counts and
 * chain result all come from that manifest, so the page can say nothing that the manifest does not
 * hold. The text is built as a list of blocks, some of them conditional, which are joined at the
 * end. Nothing is read or written here, and the same manifest gives the same page.
 */
import type { ChainVerification } from '../chain/verifyAuditChain.ts';
import type { ExportManifest } from './writeExportFolder.ts';

/**
 * Each entry is a file name, the key of its number in `manifest.counts`, and a description. `as
 * const` keeps the keys as literal types, so a key that `counts` lacks does not compile.
 */
const CONTENTS = [
  ['audit-events.jsonl', 'auditEvents', 'Deletions, approvals, permission denials, credential access'],
  ['runs.json', 'runs', 'Automated runs: what ran, under which model and policy, and what it cost'],
  ['approvals.json', 'approvals', 'Approve / reject decisions and when they were consumed'],
  ['repair-events.json', 'repairEvents', "Failures and the system's recovery attempts"],
] as const;

/**
 * The first finding wins: a changed record is reported before a missing one, and a purge is
 * mentioned only when neither was found. The values are compared with `undefined` because a
 * sequence number of 0 would count as false.
 */
function chainLine({ checked, truncatedAt, brokenAt, gapAt }: ChainVerification): string {
  if (brokenAt !== undefined) {
    return `FAILED. The record at sequence ${brokenAt} does not match its recorded hash — it was modified after being written.`;
  }
  if (gapAt !== undefined) {
    return `FAILED. A record is missing at sequence ${gapAt} with no retention purge accounting for it.`;
  }
  if (truncatedAt !== undefined) {
    return `Verified. ${checked} events form an unbroken chain. Events at or below sequence ${truncatedAt} were removed by an authorized retention purge, which is recorded in the log itself.`;
  }
  return `Verified. All ${checked} events form an unbroken chain.`;
}

/** The page of an export that is written for people. */
export function renderSummary(manifest: ExportManifest): string {
  const { range, unrecordedComplianceActions: missing, unrecordedOperationalEvents: skipped } = manifest;
  // A block may be `false`, as the one on skipped events is when there are none. The header lines
  // are joined with two spaces before the line break, which Markdown needs to keep them on
  // separate lines.
  const blocks = [
    '# Tavrin activity log',
    [
      `**Period:** ${range.from} to ${range.to}`,
      `**Exported:** ${manifest.exportedAt}`,
      `**Application version:** ${manifest.appVersion}`,
    ].join('  \n'),
    '## Integrity',
    chainLine(manifest.chain),
    missing === 0
      ? 'No gaps: every compliance-relevant action in this period was recorded.'
      : `**${missing} compliance action(s) were NOT recorded** because the audit subsystem was unavailable at the time. This bundle is incomplete; the chain below verifies only what was captured.`,
    skipped > 0 &&
      `${skipped} operational event(s) (run starts, tool calls, settings changes) were also skipped. These are observability detail rather than evidence of a controlled action, so they do not affect the completeness assessment above.`,
    `**Digest (SHA-256):** \`${manifest.digest}\``,
    'Re-exporting this same period from an unchanged log produces an identical digest. The digest deliberately excludes the export events themselves, so exporting does not change what a later export of the same period produces.',
    `**Signed:** No. ${manifest.signedReason}`,
    '### What "verified" does and does not mean',
    'The log is append-only and tamper-evident **against modification through the application**: updates and deletes are blocked at the database level, and each record carries a hash of its predecessor, so an edited or removed record is detectable.',
    'It is **not** a cryptographic guarantee against someone with direct file access to the machine. Anyone who can open the database can remove the protections and recompute the chain. Treat this as strong evidence of what the application did, not as proof against a determined local attacker.',
    '## Contents',
    [
      '| File | Records | What it contains |',
      '| --- | ---: | --- |',
      ...CONTENTS.map(([file, count, meaning]) => `| \`${file}\` | ${manifest.counts[count]} | ${meaning} |`),
    ].join('\n'),
    'Records reference their subjects by id and name. Message bodies, document contents, and credential values are never included — the log records that a thing happened and to what, not the contents of the thing.',
  ];
  // Drops the blocks that do not apply, so that they leave no empty paragraph behind.
  return `${blocks.filter(Boolean).join('\n\n')}\n`;
}
