/*
 * Shows one citation in a dialog: the tool, its query and its result. It is open for as long as it
 * is given a citation, so closing means that the parent takes the citation away in `onClose`.
 * Results that can be read as rows become a table, and others are shown raw.
 */
import type { ReactNode } from 'react';
import { getMcpToolLabel } from '../model/narration/toolWords.ts';
import type { Citation } from '../model/output/citations.ts';
import { extractTabularData } from '../model/output/displayableOutput.ts';
import { RawValue } from '../results/RawValue.tsx';
import { SqlHighlight } from '../results/SqlHighlight.tsx';
import { TabularResult } from '../results/TabularResult.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';

interface CitationPopupProps {
  citation?: Citation;
  onClose: () => void;
}

/** Where a statement comes from: the tool, what it was asked and what it gave. */
export function CitationPopup({ citation, onClose }: CitationPopupProps) {
  if (!citation) return null;
  const { index, metric, tool, query, result } = citation;
  const rows = extractTabularData(result);
  // A tool without a label appears under its own name. The result is compared with `undefined`, so
  // that null, 0 or false still gets its section.
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onClose()}
      title={`Source [${index}]`}
      description={metric}
      className="max-h-[80vh] max-w-160"
    >
      <div className="space-y-4 text-ui">
        <Section title="Tool">{getMcpToolLabel(tool) ?? tool}</Section>
        {query && (
          <Section title="Query">
            <SqlHighlight sql={query} />
          </Section>
        )}
        {result !== undefined && (
          <Section title="Result">
            {rows ? <TabularResult rows={rows} rawResult={result} /> : <RawValue value={result} />}
          </Section>
        )}
      </div>
    </Dialog>
  );
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h3 className="kind mb-1">{title}</h3>
    {children}
  </section>
);
