import { api } from '#renderer/shell/procedures/index.ts';
import type { EditChange } from '#shared/approval/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';

/** A request's changes to a document. */
export interface DocumentEdit {
  artifactId: string;
  summary: string | undefined;
  /** Undefined until they are worked out. */
  changes: EditChange[] | undefined;
  /** Why it could not be done any more. */
  problem: string | undefined;
}

/** What an edit would change in the document as it stands now; undefined for every other request. */
export function useDocumentEdit(toolName: string, args: Record<string, unknown>): DocumentEdit | undefined {
  const patch = toolName === 'edit' && isRecord(args.patch) ? args.patch : undefined;
  const { data, error } = api.artifacts.previewEdit.useQuery(
    { target: String(args.target as string), patch: patch ?? {} },
    // The agent may have changed it a moment ago.
    { enabled: patch !== undefined, staleTime: 0 },
  );
  if (!patch) return undefined;
  return {
    artifactId: textOf(patch.artifactId) ?? '',
    summary: textOf(patch.summary),
    changes: data?.changes,
    problem: error?.message ?? (data?.errors.join('\n') || undefined),
  };
}
