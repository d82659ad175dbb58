import { File } from 'lucide-react';
import { frameUrl } from '#shared/frameUrls.ts';
import type { EditorProps } from '../page/editors.ts';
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
      return <XlsxViewer content={content ?? ''} />;
    case 'html':
      return <HtmlViewer url={url} />;
    default:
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
