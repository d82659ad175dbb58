/** The tailored copy, what the owner decides about its checks, and the matrix that records the outcome. */
import { eq } from 'drizzle-orm';
import { rfpProposals } from '#main/contracts/rfpProposals.ts';
import { artifacts, getDb } from '#main/db/index.ts';
import { isBlockNoteArtifact } from '#main/files/index.ts';
import { eventBus, ServiceError } from '#main/lib/index.ts';
import { countOf } from '#shared/countOf.ts';
import { NewArtifactSchema } from '#shared/documents/index.ts';
import { localDate } from '#shared/localDate.ts';
import { needsChange, type TailorCheck, type TailorProvenance } from '#shared/schemas/tailoring.ts';
import { cloneArtifact } from '../record/copyArtifact.ts';
import { requireArtifact, type StoredArtifact } from '../record/readArtifacts.ts';
import { createArtifact } from '../record/writeArtifacts.ts';

/** A stored Word or PDF file will do, since its copy is its text. */
export function requireBase(id: string, workspaceId?: string): StoredArtifact {
  const base = requireArtifact(id);
  if (workspaceId !== undefined && base.workspaceId !== workspaceId) {
    throw new ServiceError('NOT_FOUND', `Artifact ${id} not found`);
  }
  if (isBlockNoteArtifact({ type: base.type })) return base;
  throw new ServiceError('BAD_REQUEST', 'Only a text document can be tailored. Pick another base.');
}

export function createTailorClone(input: {
  baseArtifactId: string;
  name: string;
  provenance: TailorProvenance;
}) {
  const { baseArtifactId, name, provenance } = input;
  const { workspaceId } = requireBase(baseArtifactId);
  const copy = getDb().transaction((tx) => {
    const options = { name, tailorProvenance: provenance, resetLifecycle: true };
    const made = cloneArtifact(tx, baseArtifactId, options);
    if (provenance.rfpRecord) {
      rfpProposals.linkProposalArtifact({ ...provenance.rfpRecord, workspaceId, artifactId: made.id });
    }
    return made;
  });
  eventBus.emit({ type: 'artifact.created', artifactId: copy.id, artifactType: copy.type });
  return copy;
}

/** No change of the document: no time moves. Nothing for a document that was not tailored. */
export function patchTailorChecks(
  artifactId: string,
  checkIds: readonly string[],
  patch: Partial<TailorCheck> | ((check: TailorCheck) => Partial<TailorCheck>),
): TailorCheck[] | undefined {
  const { tailorProvenance } = requireArtifact(artifactId);
  if (!tailorProvenance) return undefined;
  const checks = tailorProvenance.checks.map((check) =>
    checkIds.includes(check.id)
      ? { ...check, ...(typeof patch === 'function' ? patch(check) : patch) }
      : check,
  );
  getDb()
    .update(artifacts)
    .set({ tailorProvenance: { ...tailorProvenance, checks } })
    .where(eq(artifacts.id, artifactId))
    .run();
  return checks;
}

interface CheckAddress {
  artifactId: string;
  checkId: string;
}

const decide = (
  { artifactId, checkId }: CheckAddress,
  patch: (check: TailorCheck) => Partial<TailorCheck>,
) => ({
  checks: patchTailorChecks(artifactId, [checkId], patch) ?? [],
});

export const tailorVerifyCheck = (address: CheckAddress) =>
  decide(address, ({ status }) => (status === 'auto' ? { status: 'passed' } : {}));

export const tailorConfirmCheck = ({ confirm, ...address }: CheckAddress & { confirm: boolean }) =>
  decide(address, ({ status }) => (status === 'presumed' ? { status: confirm ? 'passed' : 'pending' } : {}));

export const tailorRejectChange = (address: CheckAddress) =>
  decide(address, (check) =>
    needsChange(check) ? { status: 'open', regenCount: check.regenCount + 1 } : {},
  );

export function createComplianceMatrix(artifactId: string): { id: string; name: string } {
  const source = requireArtifact(artifactId);
  const checks = source.tailorProvenance?.checks ?? [];
  if (checks.length === 0) {
    throw new ServiceError(
      'BAD_REQUEST',
      'This document has no requirement checks to build a compliance matrix from.',
    );
  }
  const { id, name } = createArtifact(
    NewArtifactSchema.parse({
      workspaceId: source.workspaceId,
      name: `Compliance Matrix — ${source.name}`,
      type: 'document',
      content: buildComplianceMatrixMarkdown(source.name, checks),
      tags: ['compliance-matrix'],
      folder: source.folder,
    }),
  );
  return { id, name };
}

const STATUS_WORDS: Partial<Record<TailorCheck['status'], string>> = {
  passed: 'Compliant',
  auto: 'Verify (format)',
  presumed: 'Presumed covered (confirm)',
  dismissed: 'Excluded',
};

const complianceStatusLabel = (status: TailorCheck['status']) => STATUS_WORDS[status] ?? 'Not yet addressed';

const cell = (text: string) =>
  text
    .replaceAll('|', '\\|')
    .replaceAll(/\s+/g, (space) => (/[\n\r]/.test(space) ? ' ' : space))
    .trim();

function buildComplianceMatrixMarkdown(baseName: string, checks: TailorCheck[]): string {
  const count = (wanted: TailorCheck['status']) => checks.filter(({ status }) => status === wanted).length;
  const outstanding = checks.length - count('passed') - count('auto') - count('dismissed');
  const rows = checks.map(({ label, text, blocking, sourceRef, targetSection, status }) => [
    label,
    blocking ? text : `${text} _(optional)_`,
    sourceRef || '—',
    targetSection || '—',
    complianceStatusLabel(status),
  ]);
  return [
    `# Compliance Matrix — ${baseName}`,
    '',
    `Generated ${localDate(new Date())}. ${countOf(checks.length, 'requirement')} — ${count('passed')} compliant, ${count('auto')} to verify, ${outstanding} outstanding.`,
    '',
    '| Req | Requirement | Source | Addressed in | Status |',
    '| --- | --- | --- | --- | --- |',
    ...rows.map((row) => `| ${row.map(cell).join(' | ')} |`),
  ].join('\n');
}
