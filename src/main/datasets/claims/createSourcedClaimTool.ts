import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { artifacts, getDb } from '#main/db/index.ts';
import { number, orNull, textOrEmpty } from '#main/tools/index.ts';
import { formatValue } from '#shared/documents/claimValue.ts';
import {
  COMPUTED_VALUE,
  type SourcedClaimRecord,
  type SourcedClaimSpec,
} from '#shared/schemas/sourcedClaim.ts';
import type { DatasetContext } from '../datasetContext.ts';
import { findDataset } from '../datasetRecords.ts';
import { listDatabaseConnections } from '../outside/databaseConnections.ts';
import { datasetTool } from '../tools/datasetTool.ts';
import { sourcedClaimService } from './sourcedClaimService.ts';

const SHOWN_ROWS = 5;

const InputSchema = z.object({
  artifactId: textOrEmpty.describe('Default: the open document'),
  kind: z.enum(['value', 'table', 'inference', 'assumption', 'forecast']),
  source: z.string().optional().describe('value, table: a dataset id, or the name of a database connection'),
  sql: z.string().optional().describe('One SELECT; the table of a dataset is called data'),
  format: z
    .object({
      kind: z.enum(['currency', 'percent', 'number', 'text']),
      currency: orNull(z.string()),
      precision: orNull(number),
      columns: orNull(z.array(z.string())).describe('table: those with such numbers'),
    })
    .optional()
    .describe('As a percent, 0.25 is 25%'),
  comparison: z
    .object({
      sql: z.string(),
      window: z.string(),
      higherIsBetter: orNull(z.boolean()),
    })
    .optional()
    .describe('value: an earlier one, and its period such as "May"'),
  text: z.string().optional().describe('The others: the statement, word for word'),
  evidence: z
    .array(z.object({ quote: z.string(), source: z.string() }))
    .optional()
    .describe('Only what you have read'),
  reasoning: z.string().optional().describe('For the owner, in a sentence'),
});
type Input = z.infer<typeof InputSchema>;

export const createSourcedClaimTool = datasetTool({
  name: 'create_sourced_claim',
  description:
    'Tie a figure, a table or a statement in a document or spreadsheet to its source, so that the owner can inspect and refresh it. Use it instead of typing a number from a dataset or a database, and to mark what you inferred, assumed or forecast. Then put what the answer gives under "place" into the document with edit, as it is.',
  input: InputSchema,
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  riskLevel: 'low',
  reliability: 'non_idempotent',
  mockResponse: { claimId: 'mock-claim-id', status: 'verified', place: { text: '{{claim:mock-claim-id}}' } },
  async run(input, context, { task }) {
    const { entityType, entityId = '' } = task.pageContext ?? {};
    const artifactId = input.artifactId || (entityType === 'artifact' ? entityId : '');
    const claim = await sourcedClaimService.commit(specOf({ ...input, artifactId }, context), context);
    if (claim.status !== 'error') return { claimId: claim.id, status: claim.status, ...describe(claim) };
    // The agent can mend its query, and nothing shows this one.
    sourcedClaimService.delete(claim.id);
    return { error: claim.lastError };
  },
});

function specOf(input: Input, { workspaceId, runId }: DatasetContext): SourcedClaimSpec {
  const { artifactId, kind, comparison } = input;
  const isSheet = isSpreadsheet(artifactId, workspaceId);
  if (isSheet && kind !== 'value') throw new Error('A spreadsheet takes only claims of the kind "value".');
  const common = {
    containerType: isSheet ? ('spreadsheet' as const) : ('artifact' as const),
    containerId: artifactId,
    anchor: {},
    evidence: input.evidence ?? [],
    reasoningSummary: input.reasoning,
    generatedByRunId: runId,
  };
  if (kind !== 'value' && kind !== 'table') {
    if (!input.text?.trim()) throw new Error(`A claim of the kind "${kind}" needs its text.`);
    const status = kind === 'assumption' ? kind : undefined;
    return {
      ...common,
      claimType: kind,
      renderKind: 'text_span',
      textSnapshot: input.text,
      status,
      sourceRefs: [],
    };
  }
  const { type, id, name } = findSource(input.source ?? '', workspaceId);
  const inDocument = kind === 'table' ? 'block_table' : 'inline';
  return {
    ...common,
    claimType: COMPUTED_VALUE,
    renderKind: isSheet ? 'spreadsheet_cell' : inDocument,
    // It would be shown as the value whenever the query finds nothing.
    textSnapshot: '',
    sourceRefs: [{ kind: type === 'duckdb' ? 'dataset' : 'connection', id, label: name }],
    computedValuePayload: {
      sourceType: type,
      sourceId: id,
      querySql: input.sql,
      format: input.format,
      comparison: comparison && { window: comparison.window, higherIsBetter: comparison.higherIsBetter },
      comparisonSql: comparison?.sql,
    },
  };
}

function isSpreadsheet(artifactId: string, workspaceId: string): boolean {
  const { type, contentFormat } = artifacts;
  const document = getDb()
    .select({ type, contentFormat, workspaceId: artifacts.workspaceId })
    .from(artifacts)
    .where(eq(artifacts.id, artifactId))
    .get();
  if (document?.workspaceId !== workspaceId) throw new Error(`Artifact not found: ${artifactId}`);
  if (document.type === 'spreadsheet') return true;
  if (document.contentFormat === 'blocknote') return false;
  throw new Error('Only a text document or a spreadsheet can show a sourced claim.');
}

function findSource(source: string, workspaceId: string): { type: string; id: string; name: string } {
  const dataset = findDataset(source);
  if (dataset?.workspaceId === workspaceId) return { type: 'duckdb', id: dataset.id, name: dataset.name };
  const connections = listDatabaseConnections(workspaceId);
  const [only, ...others] = connections.filter(({ id, name }) => source === id || source === name);
  if (only && others.length === 0) return only;
  const known = connections.map(({ id, name, type }) => `${id} (${name}, ${type})`).join(', ') || 'none';
  throw new Error(
    `Give as source the id of a dataset or of a connection of this project. Connections: ${known}.`,
  );
}

/** What was found, and the claim in the form that the edit tool takes. */
function describe(claim: SourcedClaimRecord) {
  const { id, renderKind, textSnapshot, computedValuePayload: payload } = claim;
  const value = payload?.lastValue ?? null;
  if (renderKind === 'spreadsheet_cell') {
    return { value, place: { cellValue: { sourcedClaimId: id, cachedValue: value } } };
  }
  if (renderKind === 'inline') {
    const priorValue = payload?.priorValue;
    return { value, priorValue, shownAs: formatValue(claim), place: { text: `{{claim:${id}}}` } };
  }
  if (Array.isArray(value)) {
    const block = { type: 'sourcedClaimBlock', props: { id } };
    return { rowCount: payload?.lastRowCount, firstRows: value.slice(0, SHOWN_ROWS), place: { block } };
  }
  const content = [{ type: 'text', text: textSnapshot, styles: {} }];
  return { place: { runInBlockContent: { type: 'sourcedClaimNarrative', props: { id }, content } } };
}
