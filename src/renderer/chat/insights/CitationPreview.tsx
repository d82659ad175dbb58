import type { Citation } from '../model/output/citations.ts';
import { extractStructuredResult, extractTabularData } from '../model/output/displayableOutput.ts';
import { KeyValueResult } from '../results/KeyValueResult.tsx';
import { RawValue } from '../results/RawValue.tsx';
import { TabularResult } from '../results/TabularResult.tsx';

/** What the tool behind a citation returned. */
export function CitationPreview({ citation: { result } }: { citation: Pick<Citation, 'result'> }) {
  const rows = extractTabularData(result);
  if (rows) return <TabularResult rows={rows} rawResult={result} />;
  const structured = extractStructuredResult(result);
  return structured?.kind === 'key-value' ? (
    <KeyValueResult entries={structured.entries} />
  ) : (
    <RawValue value={result} />
  );
}
