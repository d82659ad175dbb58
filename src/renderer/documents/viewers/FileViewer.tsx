import { File } from 'lucide-react';
import { lazy } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { frameUrl } from '#shared/frameUrls.ts';
import type { EditorProps } from '../page/editors.ts';
import { Notice } from '../page/Notice.tsx';
import type { ArtifactRow } from '../session/useArtifactSession.ts';
import { DocxViewer } from './DocxViewer.tsx';
import { HtmlViewer } from './HtmlViewer.tsx';
import { XlsxViewer } from './XlsxViewer.tsx';

/** Without the browser's own bar, whose pen draws what is never stored. */
const PDF_VIEW = '#toolbar=0&navpanes=0&view=FitH';

/** `encodeURI` leaves the two signs that would end an address's path. */
const fileAddress = (path: string) =>
  `tavrin-file://${encodeURI(path).replaceAll(/[#?]/g, encodeURIComponent)}`;

/** A document that lives on as the file it was imported from. */
export function FileViewer({ artifact }: { artifact: ArtifactRow }) {
  const { filePath, fileFormat, content, contentModifiedAt } = artifact;
  if (!filePath || !fileFormat) return <NothingToShow text="File not available" />;
  const url = fileAddress(filePath);
  switch (fileFormat) {
    case 'pdf':
      return (
        <iframe
          title="PDF Document"
          src={frameUrl(url) + PDF_VIEW}
          className="min-h-0 w-full flex-1 rounded-b-3"
        />
      );
    case 'docx':
      // An agent's patch changes the file behind the same address.
      return <DocxViewer key={`${url} ${contentModifiedAt} ${content}`} url={url} />;
    case 'xlsx':
      return <ImportedWorkbook artifact={artifact} />;
    case 'html':
      return <HtmlViewer url={url} />;
    case 'pptx':
      // As it was read at its import; a file from which nothing was read is none of Tavrin's decks.
      if (content?.trimStart().startsWith('{')) return <ImportedDeck artifact={artifact} content={content} />;
      return <NothingToShow text={`Unsupported format: ${fileFormat}`} />;
  }
}

export const WebPageViewer = ({ artifact, content }: EditorProps) =>
  artifact.filePath ? <FileViewer artifact={artifact} /> : <HtmlViewer html={content} />;

const NothingToShow = ({ text }: { text: string }) => (
  <p className="m-auto grid justify-items-center gap-2 text-ui text-ink-2">
    <File className="size-5" />
    {text}
  </p>
);

const SlideEditor = lazy(async () => ({
  default: (await import('../slides/PptxCanvasEditor.tsx')).PptxCanvasEditor,
}));

const nothing = () => {};

/** The file stays as it came, so that its slides are changed in a copy. */
const ImportedDeck = ({ artifact, content }: { artifact: ArtifactRow; content: string }) => (
  <>
    <CopyNotice program="PowerPoint" id={artifact.id} />
    <SlideEditor
      artifactId={artifact.id}
      content={content}
      isEditable={false}
      hasToolbar={false}
      onChange={nothing}
    />
  </>
);

/** The copy is read from the file anew: what is shown here has no formulas. */
const ImportedWorkbook = ({ artifact }: { artifact: ArtifactRow }) => (
  <>
    <CopyNotice program="Excel" id={artifact.id} />
    <XlsxViewer content={artifact.content ?? ''} />
  </>
);

function CopyNotice({ program, id }: { program: string; id: string }) {
  const navigate = useNavigate();
  const utils = api.useUtils();
  const copy = api.artifacts.duplicate.useMutation({
    onMutate: fromHere,
    onSuccess(made, _sent, leadOn) {
      void utils.artifacts.list.invalidate();
      leadOn('The copy is ready to edit', () => void navigate(`/artifacts/${made.id}`));
      const lost = new Intl.ListFormat('en').format(made.leftOut);
      if (lost) toast.warning(`The copy lacks the file's ${lost}.`, { duration: 15_000 });
    },
    onError: toastError,
  });
  return (
    <Notice
      actions={
        <Button size="sm" pending={copy.isPending} onClick={() => copy.mutate({ id, nameSuffix: ' (copy)' })}>
          Edit a copy
        </Button>
      }
    >
      This {program} file stays as it is.
    </Notice>
  );
}
