/*
 * Picks what to show for an artifact id and, once a stored document is there, assembles its page.
 * `ArtifactEditor` sends "new" to the tailoring wizard or a blank document and other ids to
 * `StoredDocument`, which waits for both row and session before it mounts `OpenDocument`. There
 * the text goes in a circle: `session.editorContent` feeds `Editor`, and its changes return
 * through `setDraftContent`. AI actions, section drafting and the tailoring review share one
 * saving hook and lock the editor through a single busy flag. `Editor` chooses a component by
 * document kind and falls back to read-only text.
 */
import { FileQuestion, MessageSquare } from 'lucide-react';
import { lazy, Suspense, useEffect, useState, type ReactNode } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import { leadsArtifactId } from '#shared/leadsApp.ts';
import { isKeptAsWordFile } from '#shared/schemas/artifact.ts';
import { useSetPageContext } from '#renderer/shell/useSetPageContext.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { EmptyState } from '#renderer/ui/EmptyState.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { setDraftContent } from '../session/artifactSessionStore.ts';
import type { ArtifactSession } from '../session/sessions.ts';
import { useArtifactSession, type ArtifactRow } from '../session/useArtifactSession.ts';
import { ConvertToTiptapButton } from '../viewers/ConvertToTiptapButton.tsx';
import { editorKindOf, UNTITLED, wordEditRequest } from './documentFacts.ts';
import { DocumentOrigins, SaveNotice } from './DocumentNotices.tsx';
import { EDITORS, type EditorProps } from './editors.ts';
import { NewDocument } from './NewDocument.tsx';
import { Loading, Notice, ReadOnlyText } from './Notice.tsx';
import { OutlinePanel } from './OutlinePanel.tsx';
import { PageToolbar } from './PageToolbar.tsx';
import { useAiActions } from './useAiActions.ts';
import { useDocumentSaving } from './useDocumentSaving.ts';
import { useSectionDrafting } from './useSectionDrafting.ts';

/**
 * `lazy` expects a module with a `default` export, so the named export is wrapped in one. The code
 * is fetched at the first render, under a `Suspense`.
 */
const TailorWizard = lazy(async () => ({
  default: (await import('../tailor/TailorWizard.tsx')).TailorWizard,
}));
const TailorReviewPanel = lazy(async () => ({
  default: (await import('../tailor/TailorReviewPanel.tsx')).TailorReviewPanel,
}));

interface ArtifactEditorProps {
  /** "new" for a document that does not exist yet. */
  id: string;
  onAskChat: (message: string) => void;
  /** The frame's own controls, last in the toolbar. */
  toolbarEnd?: ReactNode;
}

/** The page of one document: the editor that suits it, and everything around that. It fills its parent. */
export function ArtifactEditor(props: ArtifactEditorProps) {
  const navigate = useNavigate();
  const [search] = useSearchParams();
  if (props.id === 'new' && search.get('startTailor') === '1') {
    return (
      <Suspense>
        <TailorWizard onClose={() => void navigate('/artifacts')} />
      </Suspense>
    );
  }
  // The key makes React build a new `StoredDocument` when the id changes, so state held below it,
  // such as the derived name or the presenting mode, does not leak from one document into the
  // next.
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      {props.id === 'new' ? <NewDocument /> : <StoredDocument key={props.id} {...props} />}
    </div>
  );
}

function StoredDocument({ id, ...frame }: ArtifactEditorProps) {
  const { query, session } = useArtifactSession(id);
  useSetPageContext('artifacts', 'artifact', id, query.data?.lifecycle ?? undefined);

  if (query.data && session) return <OpenDocument artifact={query.data} session={session} {...frame} />;
  // Comes after the check for data, so a failed refetch does not take an open document off the
  // screen.
  if (query.isError) return <ErrorState text={query.error.message} onRetry={() => void query.refetch()} />;
  // `null` is the answer for a document that does not exist. `undefined` means that nothing has
  // arrived yet, and a row whose session is not ready lands here too, so both show the loading
  // rows.
  if (query.data !== null) return <Loading />;
  return (
    <EmptyState
      icon={FileQuestion}
      title="Artifact not found"
      text="It may have been deleted, or moved to Knowledge."
      className="m-auto"
    />
  );
}

interface OpenDocumentProps extends Omit<ArtifactEditorProps, 'id'> {
  artifact: ArtifactRow;
  session: ArtifactSession;
}

function OpenDocument({ artifact, session, onAskChat, toolbarEnd }: OpenDocumentProps) {
  const navigate = useNavigate();
  // Must come first, because the two hooks below take its `saveIfDirty`.
  const saving = useDocumentSaving(artifact);
  const ai = useAiActions(artifact, saving.saveIfDirty);
  const drafting = useSectionDrafting(artifact.id, saving.saveIfDirty);
  const [isPresenting, setIsPresenting] = usePresenting();
  // A name that the owner gave is never replaced by a heading.
  const [derivedName, setDerivedName] = useState(UNTITLED);
  const [search, setSearch] = useSearchParams();
  // The address holds whether the review is open, so it survives a reload. Opening and closing
  // replace the history entry, so Back does not step through them, and they set the whole query
  // string, not one parameter of it.
  const isReviewing = search.get('tailor') === '1';
  const [isTailoring, setIsTailoring] = useState(false);
  // While one of these runs, the editor cannot be typed in. `isTailoring` is reported by the
  // review panel through `onApplyingChange`.
  const isBusy = ai.running !== null || drafting.isDrafting || isTailoring;

  // Lets the name follow the heading as long as it is still the one last derived. From `UNTITLED`,
  // the heading "Plan" renames the document to "Plan"; a later "Plan B" is taken too once the row
  // carries "Plan". After the owner names it "Budget", the names differ and headings are ignored.
  // The same holds for a document opened under another name than `UNTITLED`, since the state
  // starts there.
  const followHeading = (title: string | null) => {
    if (title === null || artifact.name !== derivedName) return;
    setDerivedName(title);
    saving.rename(title);
  };

  // Presenting swaps the toolbar and notices for one button, but `Editor` keeps its place in the
  // tree, so it is not mounted anew when the mode changes. The outline is sorted with `toSorted`,
  // which leaves the row's own array as it was.
  return (
    <div className={cn('flex min-h-0 flex-1 flex-col', isPresenting && 'fixed inset-0 z-40 bg-sheet')}>
      {isPresenting ? (
        <Button
          autoFocus
          size="sm"
          className="absolute top-3 right-5 z-10"
          onClick={() => setIsPresenting(false)}
        >
          Stop presenting
        </Button>
      ) : (
        <>
          <PageToolbar
            {...{ artifact, session, saving, ai, isBusy, onAskChat }}
            onPresent={() => setIsPresenting(true)}
          >
            {toolbarEnd}
          </PageToolbar>
          <SaveNotice session={session} onSave={() => void saving.save()} />
          {ai.running && (
            <Notice tone="running">
              <Spinner className="mr-2 inline size-3.5" />
              Tavrin is writing. You can type again when it has finished.
            </Notice>
          )}
          {isKeptAsWordFile(artifact) && (
            <Notice
              actions={
                <>
                  <Button size="sm" onClick={() => onAskChat(wordEditRequest(artifact))}>
                    <MessageSquare />
                    Edit in chat
                  </Button>
                  <ConvertToTiptapButton
                    artifactId={artifact.id}
                    onConverted={(id) => void navigate(`/artifacts/${id}`)}
                  />
                </>
              }
            >
              This Word file keeps its own formatting. An agent can change its text for you.
            </Notice>
          )}
          {artifact.id === leadsArtifactId(artifact.workspaceId) && (
            <Notice>
              Sample data: the first leads are invented, and so is every title and address that “Enrich new
              leads” fills in.
            </Notice>
          )}
          {artifact.tailorProvenance && !isReviewing && (
            <Notice
              actions={
                <Button size="sm" onClick={() => setSearch({ tailor: '1' }, { replace: true })}>
                  Review requirements
                </Button>
              }
            >
              This is a tailored copy.
            </Notice>
          )}
          <DocumentOrigins artifact={artifact} />
        </>
      )}
      <div className="flex min-h-0 flex-1">
        <div className={cn('flex min-w-0 flex-1 flex-col', isPresenting && 'mx-auto max-w-6xl [zoom:1.25]')}>
          <Suspense fallback={<Loading />}>
            <Editor
              artifact={artifact}
              content={session.editorContent}
              isEditable={!isBusy && !isPresenting}
              onChange={(content) => setDraftContent(artifact.id, content)}
              onRefusedChange={saving.setIsRefused}
              saveIfDirty={saving.saveIfDirty}
              onAskChat={onAskChat}
              onAiQuickAction={(action) => void ai.run(action)}
              onDerivedTitleChange={followHeading}
            />
          </Suspense>
        </div>
        {artifact.tailorProvenance && isReviewing && !isPresenting && (
          <Suspense>
            <TailorReviewPanel
              artifactId={artifact.id}
              storedChecks={artifact.tailorProvenance.checks}
              saveIfDirty={saving.saveIfDirty}
              onApplyingChange={setIsTailoring}
              onClose={() => setSearch({}, { replace: true })}
            />
          </Suspense>
        )}
        {artifact.lifecycle && artifact.outline && !isPresenting && (
          <OutlinePanel
            artifactId={artifact.id}
            lifecycle={artifact.lifecycle}
            sections={artifact.outline.sections.toSorted((a, b) => a.order - b.order)}
            drafting={drafting}
          />
        )}
      </div>
    </div>
  );
}

function Editor(props: EditorProps) {
  const kind = editorKindOf(props.artifact);
  // The capital letter matters: JSX treats a lower-case name as an HTML tag. A kind without an
  // entry falls through to the read-only views.
  const KindEditor = EDITORS[kind];
  if (KindEditor) return <KindEditor {...props} />;
  if (kind !== 'unconverted') {
    return <ReadOnlyText text={props.content}>This document is shown as read-only text.</ReadOnlyText>;
  }
  // Old Markdown is still readable as plain text, so it is shown for copying. For other formats
  // the text passed is empty, and `ReadOnlyText` then shows the reason alone.
  return props.artifact.contentFormat === 'markdown_legacy' ? (
    <ReadOnlyText text={props.content}>
      {
        "This document couldn't be converted to the new editor, so it's shown as read-only text below. Copy what you need, or recreate the document to edit it here."
      }
    </ReadOnlyText>
  ) : (
    <ReadOnlyText text="">
      {"This document hasn't migrated to the new editor yet. Reload after the next app start to convert it."}
    </ReadOnlyText>
  );
}

function usePresenting() {
  const [isPresenting, setIsPresenting] = useState(false);
  // The listener sits on the window, so Escape need not be pressed inside the editor. It exists
  // just while presenting: the cleanup removes it when the flag drops or the page unmounts.
  useEffect(() => {
    if (!isPresenting) return;
    const leave = ({ key }: KeyboardEvent) => key === 'Escape' && setIsPresenting(false);
    window.addEventListener('keydown', leave);
    return () => window.removeEventListener('keydown', leave);
  }, [isPresenting]);
  return [isPresenting, setIsPresenting] as const;
}
