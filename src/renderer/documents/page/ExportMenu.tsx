/*
 * Offers the formats that fit the document and runs exports and printing against the current text.
 * Each choice goes through `run`, which counts the work under way and turns failures into toasts,
 * while success ends in `report`.
 */
import { ChevronDown, Download } from 'lucide-react';
import { Fragment, useState } from 'react';
import { toast } from 'sonner';
import { EXPORT_FORMAT_NAMES, type ExportFormat, exportFormatsOf } from '#shared/documents/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { ArtifactSession } from '../session/sessions.ts';
import type { ArtifactRow } from '../session/useArtifactSession.ts';

const SHOWN_WARNINGS = 3;

/** What is missing from a file stays on the screen until the owner has read it. */
function report(title: string, description: string, warnings: string[]) {
  if (warnings.length === 0) return void toast.success(title, { description });
  // With 5 warnings `more` is 2: three lines and "And 2 more." With 3 or fewer it is zero or less,
  // and no such line is added.
  const more = warnings.length - SHOWN_WARNINGS;
  const lines = [...warnings.slice(0, SHOWN_WARNINGS), ...(more > 0 ? [`And ${more} more.`] : [])];
  toast.warning(`${title}, with something missing`, {
    description: <span className="whitespace-pre-line">{lines.join('\n')}</span>,
    duration: Infinity,
    closeButton: true,
  });
}

/** Exports what the editor shows, saved or not. */
export function ExportMenu({ artifact, session }: { artifact: ArtifactRow; session: ArtifactSession }) {
  const { artifacts } = api.useUtils().client;
  // A count and not a flag, because exports may overlap: with two under way, the first to finish
  // takes it from 2 to 1 and the spinner stays. The updates are functions so that overlapping ones
  // add up.
  const [working, setWorking] = useState(0);
  const formats = exportFormatsOf(artifact.type, session.editorContent);
  // The text is sent along just for a pending draft. Otherwise the id goes alone, as spreading
  // `false` adds no property.
  const shown = {
    id: artifact.id,
    ...(session.draft.kind === 'pending' && { content: session.editorContent }),
  };

  const run = (work: () => Promise<void>) => {
    setWorking((count) => count + 1);
    void work()
      .catch(toastError)
      .finally(() => setWorking((count) => count - 1));
  };
  const exportAs = async (format: ExportFormat) => {
    const { filePath, warnings } = await artifacts.export.mutate({ ...shown, format });
    // An answer without a file path is passed over in silence.
    if (filePath) report(`Exported as ${EXPORT_FORMAT_NAMES[format]}`, filePath, warnings);
  };
  const print = async () => {
    const { warnings } = await artifacts.print.mutate(shown);
    report('Opened for printing', 'Print it from your PDF viewer.', warnings);
  };

  // Stands after the hooks, which React needs in the same order at each render.
  if (formats.length === 0) return null;
  return (
    <Menu
      align="end"
      trigger={
        <Button variant="quiet" size="sm" aria-busy={working > 0 || undefined}>
          {working > 0 ? <Spinner className="size-3.5" /> : <Download />}
          Export
          <ChevronDown />
        </Button>
      }
    >
      {formats.map((format) => (
        <Fragment key={format}>
          {format === 'pdf' && <MenuSeparator />}
          {/* Also while one is under way: its dialog may lie hidden behind the window, and the next takes its place. */}
          <MenuItem onSelect={() => run(() => exportAs(format))}>
            {`${EXPORT_FORMAT_NAMES[format]} (.${format})`}
          </MenuItem>
        </Fragment>
      ))}
      {formats.includes('pdf') && (
        <>
          <MenuSeparator />
          <MenuItem disabled={working > 0} onSelect={() => run(print)}>
            Print...
          </MenuItem>
        </>
      )}
    </Menu>
  );
}
