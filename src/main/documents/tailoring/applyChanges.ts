/** Stores the changes that the owner accepted. Nothing is awaited between the read and the write. */
import { getDb } from '#main/db/index.ts';
import { eventBus, ServiceError } from '#main/lib/index.ts';
import { saveArtifactVersion } from '#main/tools/index.ts';
import { parseDocumentJson } from '#shared/documents/index.ts';
import type { TailorChange } from '#shared/schemas/tailoring.ts';
import { writeArtifactContent } from '../documentRecord.ts';
import { applyEditDocumentOperations } from '../editing/blockOperations.ts';
import { allBlocks } from '../editing/newBlocks.ts';
import { requireArtifact, type StoredArtifact } from '../record/readArtifacts.ts';
import { patchTailorChecks } from './checks.ts';

export function requireBlockDocument(id: string, procedure: string): StoredArtifact {
  const document = requireArtifact(id);
  if (document.contentFormat === 'blocknote') return document;
  throw new ServiceError('BAD_REQUEST', `${procedure} only runs on blocknote artifacts.`);
}

const checksOf = ({ checkId, checkIds = [] }: TailorChange) => [checkId, ...checkIds];

export function tailorApplyChange({ artifactId, change }: { artifactId: string; change: TailorChange }) {
  const document = requireBlockDocument(artifactId, 'tailorApplyChange');
  const { newContent, changed, errors } = applyAcceptedTailorChanges(document.content, [change]);
  if (changed) return store(document, newContent, [change], checksOf(change));
  throw new ServiceError(
    'UNPROCESSABLE_CONTENT',
    errors.length > 0
      ? `Change failed: ${errors.join('; ')}`
      : 'Change produced no edit (block moved or removed?).',
  );
}

export function tailorApplyChanges(input: {
  artifactId: string;
  changes: TailorChange[];
  passCheckIds?: string[];
}) {
  const { artifactId, changes, passCheckIds } = input;
  const document = requireBlockDocument(artifactId, 'tailorApplyChanges');
  const { newContent, changed, applied } = applyAcceptedTailorChanges(document.content, changes);
  if (!changed) throw new ServiceError('UNPROCESSABLE_CONTENT', 'None of the changes applied.');
  const met = applied.flatMap(checksOf);
  // A check that no change names may belong to the one that failed.
  const passed = passCheckIds?.filter((id) => applied.length === changes.length || met.includes(id)) ?? met;
  return store(document, newContent, applied, passed);
}

/** Each change applies whole or not at all: half of one would not meet its check. */
function applyAcceptedTailorChanges(content: string, changes: TailorChange[]) {
  let newContent = content;
  const applied: TailorChange[] = [];
  const errors: string[] = [];
  for (const change of changes) {
    const result = applyEditDocumentOperations(newContent, change.operations);
    errors.push(...result.errors);
    if (!result.changed || result.errors.length > 0) continue;
    newContent = result.newContent;
    applied.push(change);
  }
  return { newContent, applied, errors, changed: newContent !== content };
}

function store(
  { id, content }: StoredArtifact,
  newContent: string,
  applied: TailorChange[],
  passed: string[],
) {
  const checks = getDb().transaction((tx) => {
    saveArtifactVersion(id, content, 'Before: tailoring');
    writeArtifactContent(tx, id, { content: newContent });
    return patchTailorChecks(id, passed, { status: 'passed' }) ?? [];
  });
  eventBus.emit({ type: 'artifact.updated', artifactId: id });
  const operations = applied.flatMap((change) => change.operations);
  return { checks, focusBlockIds: computeFocusIds(content, newContent, operations) };
}

function collectBlockIds(content: string): Set<string> {
  try {
    return new Set(allBlocks(parseDocumentJson(content).blocks).map(({ id }) => id));
  } catch {
    return new Set();
  }
}

function computeFocusIds(
  oldContent: string,
  newContent: string,
  operations: TailorChange['operations'],
): string[] {
  const before = collectBlockIds(oldContent);
  const added = [...collectBlockIds(newContent)].filter((id) => !before.has(id));
  const touched = operations.flatMap(({ op, id }) =>
    (op === 'update_block' || op === 'move_block') && typeof id === 'string' ? [id] : [],
  );
  return [...new Set([...added, ...touched])];
}
