/*
 * Draws the bar above an open document: folder, name, tags, saving state, and the actions that fit
 * its kind. Almost everything hangs on `editorKindOf`, since word count, AI menu and sending exist
 * for block documents only, and a file shows no saving state. The bar does not store anything
 * itself: renaming, tagging and saving go through `saving`, rewriting through `ai`, and mail to
 * the chat through `onAskChat`. Text for copying, counting and sending is taken from the session's
 * editor content, so edits that are not stored yet are included.
 */
import {
  ChevronDown,
  ChevronRight,
  Copy,
  Ellipsis,
  History,
  Presentation,
  Send,
  Sparkles,
} from 'lucide-react';
import { useEffect, useState, type ComponentProps, type ReactNode } from 'react';
import { toast } from 'sonner';
import { isEffectivelyEmpty } from '#shared/documents/index.ts';
import type { AiAssistAction } from '#shared/schemas/aiAssist.ts';
import { isKeptAsWordFile } from '#shared/schemas/artifact.ts';
import { shortcutLabel } from '#renderer/shell/shortcuts.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { ArtifactSession } from '../session/sessions.ts';
import type { ArtifactRow } from '../session/useArtifactSession.ts';
import { canPresent, countWords, editorKindOf, formattedCopy, sendRequest } from './documentFacts.ts';
import { ExportMenu } from './ExportMenu.tsx';
import { OpenItsChat } from './OpenItsChat.tsx';
import { Tags, Title } from './TitleAndTags.tsx';
import type { AiActions } from './useAiActions.ts';
import { useMailbox } from './useMailbox.ts';
import type { DocumentSaving } from './useDocumentSaving.ts';
import { VersionsDialog } from './VersionsDialog.tsx';

/**
 * How long the content must stay unchanged before the words are counted again.
 */
const COUNT_PAUSE_MS = 300;

/**
 * In the order of the menu. The first of each pair is handed to `ai.run` and serves as the item's
 * key.
 */
const AI_LABELS: [AiAssistAction, string][] = [
  ['improve_writing', 'Improve writing'],
  ['fix_grammar', 'Fix spelling and grammar'],
  ['make_shorter', 'Make shorter'],
  ['make_longer', 'Make longer'],
  ['make_professional', 'Make more professional'],
  ['summarize', 'Add a summary'],
];

export const Toolbar = (props: ComponentProps<'header'>) => (
  <header
    {...props}
    className="@container flex h-11 shrink-0 items-center gap-1 border-b border-line px-2.5 text-ui"
  />
);

interface PageToolbarProps {
  artifact: ArtifactRow;
  session: ArtifactSession;
  saving: DocumentSaving;
  ai: AiActions;
  /** A model is writing the document. */
  isBusy: boolean;
  onPresent: () => void;
  /**
   * Gets the finished message, with the text of the e-mail in it.
   */
  onAskChat: (message: string) => void;
  children: ReactNode;
}

export function PageToolbar({
  artifact,
  session,
  saving,
  ai,
  isBusy,
  onPresent,
  onAskChat,
  children,
}: PageToolbarProps) {
  const kind = editorKindOf(artifact);
  const isSaving = session.status === 'saving';
  // Either one shows "Not saved" and brings up the Save button. A refused edit is asked for
  // separately because it need not show as a pending draft.
  const isUnsaved = session.draft.kind === 'pending' || saving.isRefused;
  // Only the last part of the path: `work/clients/north` shows `north`, with the full path as the
  // tooltip. No folder, or an empty last part, leaves the label out.
  const folder = artifact.folder?.split('/').at(-1);
  // The request to the chat is passed to this as a callback and not made directly, so the mailbox
  // check decides when it runs. A rejection ends up in a toast.
  const whenConnected = useMailbox();
  // The dialog is mounted only while this is true, so each opening starts with fresh state and a
  // new request for the versions.
  const [showsVersions, setShowsVersions] = useState(false);

  // The error handler is the second argument of `then`, so it answers for the clipboard write,
  // which the browser may refuse.
  const copyFormatted = () =>
    void navigator.clipboard
      .writeText(formattedCopy(artifact, session.editorContent))
      .then(() => toast.success('Formatted content copied to clipboard'), toastError);

  return (
    <Toolbar>
      {folder && (
        <span
          title={artifact.folder ?? ''}
          className="flex items-center gap-1 pl-1.5 text-ink-2 @max-2xl:hidden"
        >
          <span className="max-w-32 truncate">{folder}</span>
          <ChevronRight className="size-3.5!" />
        </span>
      )}
      <Title name={artifact.name} onRename={saving.rename} />
      <Tags tags={artifact.tags ?? []} onChange={saving.setTags} />
      <p className="ml-auto shrink-0 px-2 text-small text-ink-3">
        {kind !== 'file' && (isUnsaved ? 'Not saved' : isEmptied(session) ? 'Empty, so not saved' : 'Saved')}
        {kind === 'blocks' && <WordCount content={session.editorContent} />}
      </p>
      {(isUnsaved || isSaving) && (
        <Button
          variant="accent"
          size="sm"
          title={shortcutLabel('s')}
          pending={isSaving}
          // The cursor stays in the text.
          onMouseDown={(event) => document.activeElement?.closest('.bn-editor') && event.preventDefault()}
          onClick={() => void saving.save()}
        >
          Save
        </Button>
      )}
      {kind === 'blocks' && <AiMenu ai={ai} isBusy={isBusy} />}
      {kind === 'blocks' && artifact.type === 'email_draft' && (
        <Button
          variant="quiet"
          size="sm"
          disabled={isBusy}
          title="Tavrin shows you the e-mail before it goes out"
          onClick={() =>
            void whenConnected(() => onAskChat(sendRequest(artifact, session.editorContent))).catch(
              toastError,
            )
          }
        >
          <Send />
          Send
        </Button>
      )}
      <ExportMenu artifact={artifact} session={session} />
      <Menu align="end" trigger={<IconButton icon={Ellipsis} label="More" />}>
        {canPresent(artifact) && (
          <MenuItem icon={Presentation} onSelect={onPresent}>
            Present
          </MenuItem>
        )}
        <MenuItem icon={Copy} onSelect={copyFormatted}>
          Copy formatted
        </MenuItem>
        {(kind !== 'file' || isKeptAsWordFile(artifact)) && (
          <MenuItem icon={History} disabled={isBusy} onSelect={() => setShowsVersions(true)}>
            Versions…
          </MenuItem>
        )}
        {artifact.createdBySessionId && (
          <OpenItsChat workspaceId={artifact.workspaceId} sessionId={artifact.createdBySessionId} />
        )}
      </Menu>
      {showsVersions && (
        <VersionsDialog
          artifact={artifact}
          saveIfDirty={saving.saveIfDirty}
          onClose={() => setShowsVersions(false)}
        />
      )}
      {children}
    </Toolbar>
  );
}

/** An emptied editor makes no draft: the stored text stays. */
const isEmptied = ({ editorContent, cleanContent, type }: ArtifactSession) =>
  editorContent !== cleanContent &&
  isEffectivelyEmpty(editorContent, type) &&
  !isEffectivelyEmpty(cleanContent, type);

/** Counted when the typing pauses. */
function WordCount({ content }: { content: string }) {
  // The first count is made in the initialiser, so the right number stands there at once. Passing
  // a function keeps React from counting again at each render.
  const [count, setCount] = useState(() => countWords(content));
  // Each change of the content clears the timer of the one before. Edits at 0, 100 and 200 ms
  // therefore lead to a single count at 500 ms, which spares a pass over the whole document at
  // every key.
  useEffect(() => {
    const timer = setTimeout(() => setCount(countWords(content)), COUNT_PAUSE_MS);
    // Also runs on unmounting, so no timer is left to set state on a component that is gone.
    return () => clearTimeout(timer);
  }, [content]);
  // Only exactly 1 takes the singular; 0 reads "0 words". Large numbers are grouped in the manner
  // of the user's locale.
  return (
    <span className="@max-xl:hidden">{` · ${count.toLocaleString()} ${count === 1 ? 'word' : 'words'}`}</span>
  );
}

/**
 * The dialog stands beside the menu, not inside it, so it stays when choosing the item closes the
 * menu. While a model is writing, the items are disabled but the menu still opens.
 */
function AiMenu({ ai, isBusy }: Pick<PageToolbarProps, 'ai' | 'isBusy'>) {
  const [isAsking, setIsAsking] = useState(false);
  // Prompt and checkbox live here, outside the dialog's content, so they are still filled in when
  // the dialog is opened again.
  const [prompt, setPrompt] = useState('');
  const [onCopy, setOnCopy] = useState(false);
  // Closes the dialog first and does not wait for the rewrite, whose progress shows outside it.
  const transform = () => {
    setIsAsking(false);
    // The prompt goes out as typed. The button is disabled for a blank one, so at least one
    // visible character is in it.
    void ai.transform(prompt, { onCopy });
  };
  return (
    <>
      <Menu
        align="end"
        trigger={
          <Button variant="quiet" size="sm">
            <Sparkles />
            Ask AI
            <ChevronDown />
          </Button>
        }
      >
        {AI_LABELS.map(([action, label]) => (
          <MenuItem key={action} disabled={isBusy} onSelect={() => void ai.run(action)}>
            {label}
          </MenuItem>
        ))}
        {ai.smooth && (
          <MenuItem disabled={isBusy} onSelect={() => void ai.smooth?.()}>
            Smooth the flow between sections
          </MenuItem>
        )}
        <MenuSeparator />
        <MenuItem disabled={isBusy} onSelect={() => setIsAsking(true)}>
          Transform with a prompt…
        </MenuItem>
      </Menu>
      <Dialog
        open={isAsking}
        onOpenChange={setIsAsking}
        title="Transform the document"
        description="The whole text is written anew as you describe."
        actions={
          <>
            <Button variant="accent" disabled={prompt.trim() === ''} onClick={transform}>
              Transform
            </Button>
            <Button onClick={() => setIsAsking(false)}>Cancel</Button>
          </>
        }
      >
        <Field label="What should change?">
          <TextArea value={prompt} onChange={(event) => setPrompt(event.target.value)} />
        </Field>
        <Checkbox label="Work on a copy" checked={onCopy} onCheckedChange={setOnCopy} className="mt-3" />
      </Dialog>
    </>
  );
}
