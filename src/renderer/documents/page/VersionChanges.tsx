import { useMemo } from 'react';
import { InlineDiff } from '#renderer/chat/panels/approval/ChangeList.tsx';
import { computeDiff, diffWords, type DiffSegment } from '#renderer/chat/model/changes/diffTexts.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';

/** What restoring a version would change in the document as it stands now. */
export function VersionChanges({ id, versionId }: { id: string; versionId: string }) {
  const { data, error, refetch } = api.artifacts.compareVersion.useQuery(
    { artifactId: id, versionId },
    { staleTime: 0, gcTime: 0 },
  );
  // It takes a moment on a long document, and the dialog is drawn again while a version is restored.
  const passages = useMemo(() => data && changedPassages(data.now, data.version), [data]);
  if (error && !data) return <ErrorState text={error.message} onRetry={() => void refetch()} />;
  if (!passages) return <LoadingRows />;
  if (passages.length === 0) return <p className="text-ui">It says the same as the document does now.</p>;
  return (
    <ul className="divide-y divide-line rounded-2 border border-line bg-sheet">
      {passages.map((segments, index) => (
        // The passages of one comparison keep their places.
        // eslint-disable-next-line react/no-array-index-key
        <li key={index} className="px-3 py-2">
          <InlineDiff segments={segments} />
        </li>
      ))}
    </ul>
  );
}

/** Each stretch of changed lines by its words; what stays the same is left out. */
function changedPassages(before: string, after: string): DiffSegment[][] {
  const passages: { remove: string[]; add: string[] }[] = [];
  let isOpen = false;
  for (const { kind, text } of computeDiff(before, after)) {
    if (kind !== 'same' && !isOpen) passages.push({ remove: [], add: [] });
    isOpen = kind !== 'same';
    if (kind !== 'same') passages.at(-1)?.[kind].push(text);
  }
  return passages
    .map(({ remove, add }) => diffWords(remove.join('\n'), add.join('\n')))
    .filter((segments) => segments.some(({ type, value }) => type !== 'same' && value.trim() !== ''));
}
