import { File } from 'lucide-react';
import { lazy } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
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
      return <iframe title="PDF Document" src={frameUrl(url) + PDF_VIEW} className="min-h-0 w-full flex-1" />;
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
function ImportedDeck({ artifact, content }: { artifact: ArtifactRow; content: string }) {
  const { workspaceId, name } = artifact;
  const copy = api.artifacts.create.useMutation({ onSuccess: useOpenCopy(), onError: toastError });
  return (
    <>
      <CopyNotice
        program="PowerPoint"
        isCopying={copy.isPending}
        onCopy={() => copy.mutate({ workspaceId, name: `${name} (copy)`, type: 'slides', content })}
      />
      <SlideEditor artifactId={artifact.id} content={content} isEditable={false} onChange={nothing} />
    </>
  );
}

/** The copy is read from the file anew: what is shown here has no formulas. */
function ImportedWorkbook({ artifact }: { artifact: ArtifactRow }) {
  const open = useOpenCopy();
  const copy = api.artifacts.duplicate.useMutation({
    onSuccess(made) {
      open(made);
      const lost = new Intl.ListFormat('en').format(made.leftOut);
      if (lost) toast.warning(`The copy lacks the file's ${lost}.`, { duration: 15_000 });
    },
    onError: toastError,
  });
  return (
    <>
      <CopyNotice
        program="Excel"
        isCopying={copy.isPending}
        onCopy={() => copy.mutate({ id: artifact.id, nameSuffix: ' (copy)' })}
      />
      <XlsxViewer content={artifact.content ?? ''} />
    </>
  );
}

function useOpenCopy() {
  const navigate = useNavigate();
  const utils = api.useUtils();
  return ({ id }: { id: string }) => {
    void utils.artifacts.list.invalidate();
    void navigate(`/artifacts/${id}`);
  };
}

const CopyNotice = (copy: { program: string; isCopying: boolean; onCopy: () => void }) => (
  <Notice
    actions={
      <Button size="sm" pending={copy.isCopying} onClick={copy.onCopy}>
        Edit a copy
      </Button>
    }
  >
    This {copy.program} file stays as it is.
  </Notice>
);
