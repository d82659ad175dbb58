/*
 * Checks an accepted block replacement, applies it and stores the result. The operation runs on
 * the expectedContent that the caller sends, not on the stored content, so the window's text is
 * what gets written. Where the two differ, the stored text is first kept as a version. Each
 * refusal is thrown before the transaction starts, so a refused edit writes nothing and emits no
 * event.
 */
import { getDb } from '#main/db/index.ts';
import { eventBus, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { saveArtifactVersion } from '#main/tools/index.ts';
import type { BlockEditInput } from '#shared/schemas/aiAssist.ts';
import { writeArtifactContent } from '../documentRecord.ts';
import { requireArtifact } from '../record/readArtifacts.ts';
import { applyEditDocumentOperations } from './blockOperations.ts';

const log = createLogger('documents');

/** Stores the window's live document with one block replaced by the AI's text that the owner accepted. */
export function applyBlockEdit(input: BlockEditInput) {
  const { artifactId, originGhostBlockId, targetBlockId, expectedContent, replacementBlocks } = input;
  const { content, contentFormat } = requireArtifact(artifactId);
  if (contentFormat !== 'blocknote') {
    throw new ServiceError(
      'BAD_REQUEST',
      'applyBlockEdit only runs on artifacts with content_format=blocknote.',
    );
  }
  if ([content, expectedContent].some((json) => holdsId(json, originGhostBlockId))) {
    throw new ServiceError('BAD_REQUEST', 'originGhostBlockId is present in content — refusing the write.');
  }

  const { newContent, applied, errors, changed } = applyEditDocumentOperations(expectedContent, [
    { op: 'replace_blocks', ids: [targetBlockId], blocks: replacementBlocks },
  ]);
  // The list holds a single operation, so one error means that the replacement did not happen.
  if (errors.length > 0)
    throw new ServiceError('UNPROCESSABLE_CONTENT', `Block edit failed: ${errors.join('; ')}`);
  if (!changed) {
    throw new ServiceError(
      'UNPROCESSABLE_CONTENT',
      'Block edit produced no change (target block not found?).',
    );
  }

  // There is no evidence to verify the text against, so it counts as never verified.
  const warnings = null;
  const { contentModifiedAt } = getDb().transaction((tx) => {
    // The window may not have seen an agent's last write.
    if (content !== expectedContent) saveArtifactVersion(artifactId, content, 'Before: accepted AI text');
    return writeArtifactContent(tx, artifactId, { content: newContent, warnings });
  });
  // Emitted once the transaction has returned, so whoever reads the artifact in answer finds the
  // new content.
  eventBus.emit({ type: 'artifact.updated', artifactId });
  log.info({ artifactId, applied }, 'Block edit applied');
  return { ok: true as const, contentModifiedAt, warnings, content: newContent };
}

/**
 * The spacing after the key is evened out first, so `"id" : "x"` is found like `"id":"x"`. Text
 * that merely quotes such a pair does not match, since JSON escapes the quotes inside a string.
 */
const holdsId = (json: string, id: string): boolean =>
  json.replaceAll(/"id"\s*:\s*/g, '"id":').includes(`"id":${JSON.stringify(id)}`);
