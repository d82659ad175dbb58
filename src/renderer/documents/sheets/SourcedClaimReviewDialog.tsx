/*
 * Lets the user choose a source, write a query, try it and commit it as the claim of a cell.
 * Source, query text and last preview are local state, and each render derives from them the spec
 * that both preview and commit send. An answer counts only for the exact source and text it was
 * asked with. Editing either therefore hides the result and disables inserting until the next
 * preview.
 */
import { useState } from 'react';
import {
  type ClaimPreview,
  COMPUTED_VALUE,
  type SourcedClaimRecord,
  type SourcedClaimSpec,
} from '#shared/schemas/sourcedClaim.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { formatCellValue } from './cellRenderers.tsx';

const SOURCE_KIND_LABEL = {
  duckdb: 'Dataset (DuckDB)',
  postgres: 'Postgres connection',
  sqlite: 'SQLite connection',
};
const TABLE_HINT = {
  duckdb: 'SELECT … FROM data',
  postgres: 'SELECT … FROM <table>',
  sqlite: 'SELECT … FROM <table>',
};

interface ReviewDialogProps {
  workspaceId: string;
  address: string;
  /**
   * Goes into the spec unchanged and says where the claim belongs.
   */
  place: Pick<SourcedClaimSpec, 'containerType' | 'containerId' | 'anchor' | 'renderKind'>;
  onCommitted: (claim: SourcedClaimRecord) => void;
  onClose: () => void;
}

/** Binds a cell to a query. What is inserted has been seen in a preview first. */
export function SourcedClaimReviewDialog({
  workspaceId,
  address,
  place,
  onCommitted,
  onClose,
}: ReviewDialogProps) {
  const { client } = api.useUtils();
  // With no stale time the lists are fetched again when the dialog mounts, so recently added
  // sources appear.
  const datasets = api.datasets.listAll.useQuery({ workspaceId }, { staleTime: 0 });
  const connections = api.datasets.listConnections.useQuery({ workspaceId }, { staleTime: 0 });
  const [sourceId, setSourceId] = useState<string>();
  const [sql, setSql] = useState('');
  // The answer is stored with the query it belongs to, so that a later edit can be noticed.
  const [tried, setTried] = useState<{ query: string; answer: ClaimPreview }>();
  const [isPreviewing, setIsPreviewing] = useState(false);
  const commit = api.sourcedClaims.commit.useMutation();

  // Datasets come first, so the first dataset is preselected if there is one.
  const sources = [
    ...(datasets.data ?? []).map(({ id, name }) => ({ id, name, type: 'duckdb' as const })),
    ...(connections.data ?? []),
  ];
  // Falls back to the first source while none is chosen, or if the chosen one has left the list.
  const source = sources.find(({ id }) => id === sourceId) ?? sources[0];
  // Connections are not in the dataset list, so for them this is undefined and the field shows no
  // column hint.
  const columns = datasets.data?.find(({ id }) => id === source?.id)?.schema.map(({ name }) => name);
  // Source and text together form the key: "d1" with "SELECT 1" gives "d1", a line break, then
  // "SELECT 1".
  const query = `${source?.id}\n${sql}`;
  const answer = tried?.query === query ? tried.answer : undefined;
  // Undefined without a source or with a blank query, which disables the preview and blocks the
  // commit.
  const spec: SourcedClaimSpec | undefined =
    source && sql.trim() !== ''
      ? {
          ...place,
          claimType: COMPUTED_VALUE,
          textSnapshot: '',
          sourceRefs: [
            { kind: source.type === 'duckdb' ? 'dataset' : 'connection', id: source.id, label: source.name },
          ],
          evidence: [],
          computedValuePayload: { sourceType: source.type, sourceId: source.id, querySql: sql.trim() },
        }
      : undefined;

  // The query key is the one from the moment of the click. If the text changes while the request
  // runs, the answer is stored under the old key and stays hidden.
  async function preview() {
    if (!spec) return;
    setIsPreviewing(true);
    // Clears the error of an earlier commit, which would otherwise take precedence over the
    // preview's own.
    commit.reset();
    // A failed request becomes the same shape as a failed query, so both show under the query
    // field and the pending state always ends.
    const found = await client.sourcedClaims.preview
      .mutate({ spec, workspaceId })
      .catch((error: Error) => ({ ok: false as const, error: error.message }));
    setTried({ query, answer: found });
    setIsPreviewing(false);
  }

  // Errors of the commit or the lists come before that of the preview. Without any of them the
  // value is false and no error shows.
  const failure =
    (commit.error ?? datasets.error ?? connections.error)?.message ?? (answer?.ok === false && answer.error);
  // Waits for both lists, so the hint does not flash up while they load.
  const hasNoSource = datasets.isSuccess && connections.isSuccess && !source;
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={`Source ${address} from data`}
      description="The cell shows the first value that the query finds, and can be refreshed when the data changes."
      actions={
        <>
          <Button
            variant="accent"
            disabled={!answer?.ok}
            pending={commit.isPending}
            onClick={() => spec && commit.mutate({ spec, workspaceId }, { onSuccess: onCommitted })}
          >
            Insert value
          </Button>
          <Button disabled={!spec} pending={isPreviewing} onClick={() => void preview()}>
            Preview
          </Button>
          <Button variant="quiet" onClick={onClose}>
            Cancel
          </Button>
        </>
      }
    >
      <div className="grid gap-4">
        <Field
          label="Source"
          hint={hasNoSource && 'There is no data yet. Import a dataset or add a connection under Knowledge.'}
        >
          <Select
            options={sources.map(({ id, name, type }) => ({
              value: id,
              label: `${name} · ${SOURCE_KIND_LABEL[type]}`,
            }))}
            value={source?.id ?? null}
            onValueChange={setSourceId}
          />
        </Field>
        <Field label="Query" hint={columns && `Columns: ${columns.join(', ')}`} error={failure}>
          <TextArea
            className="font-mono"
            spellCheck={false}
            placeholder={TABLE_HINT[source?.type ?? 'duckdb']}
            value={sql}
            onChange={(event) => setSql(event.target.value)}
          />
        </Field>
        {answer?.ok && (
          <p role="status" className="rounded-2 bg-well p-3 text-head">
            {formatCellValue(answer.value)}
          </p>
        )}
      </div>
    </Dialog>
  );
}
