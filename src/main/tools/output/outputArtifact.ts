import { z } from 'zod';
import { artifacts, getDb, timestamp } from '#main/db/index.ts';
import { prepareArtifactContent } from '#main/files/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { announceEntity } from '../support/emitTraced.ts';
import { choice, parseInput, requiredText } from '../support/parseInput.ts';
import { buildRepairHint, stripFabricatedUrlsToWarnings } from '../verification/repair.ts';
import { declaredFormat } from './declaredFormat.ts';
import { jobRunWithholdsDocument } from './jobRunWithholdsDocument.ts';
import { originOf, type OutputOperation } from './outputKinds.ts';
import { verifyAttempt } from './verifyAttempt.ts';

const DOCUMENT_TYPES = [
  'document',
  'report',
  'note',
  'draft',
  'email_draft',
  'slides',
  'spreadsheet',
  'html',
] as const;

const CitationSchema = z.looseObject({ index: z.number() });

const ArtifactPayload = z.object({
  name: requiredText,
  type: choice(DOCUMENT_TYPES, 'document'),
  content: requiredText,
  citations: z.array(CitationSchema).nullish(),
});

export const outputArtifactImpl: OutputOperation = async (payload, context) => {
  const { data, error } = parseInput(ArtifactPayload, payload);
  if (error !== undefined) return { error };
  const { name, type } = data;
  const citations = data.citations ?? undefined;
  if (jobRunWithholdsDocument(context)) return { saved: false, name, message: WITHHELD };

  const { attempt, scopeId, result } = await verifyAttempt(context, `artifact:${name}`, {
    content: data.content,
    artifactType: type,
    format: declaredFormat(context.task),
    citations,
  });
  if (!result.ok && attempt === 1) return { error: buildRepairHint(result), _repairHint: true };
  const { content, warnings } = stripFabricatedUrlsToWarnings(result, data.content);

  const id = generateId();
  const now = timestamp();
  getDb()
    .insert(artifacts)
    .values({
      ...prepareArtifactContent({ type, content }),
      ...originOf(context),
      id,
      workspaceId: context.workspaceId,
      name,
      type,
      citations,
      warnings: scopeId ? warnings : null,
      createdAt: now,
      lastModified: now,
    })
    .run();
  context.createdArtifacts.set(name, id);
  eventBus.emit({ type: 'artifact.created', artifactId: id, artifactType: type });
  const created = announceEntity(context, { id, entityType: 'artifact', name, type });
  return { ...created, ...(citations && { citations }), ...(warnings.length > 0 && { warnings }) };
};

const WITHHELD =
  'The result of this playbook does not go to Documents, so nothing was saved there. Give the text as your final answer instead.';
