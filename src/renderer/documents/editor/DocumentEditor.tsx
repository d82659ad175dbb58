import '@blocknote/ariakit/style.css';
import './editor.css';
import { BlockNoteView } from '@blocknote/ariakit';
import { BlockNoteEditor } from '@blocknote/core';
import { BlockNoteViewEditor } from '@blocknote/react';
import { Selection } from 'prosemirror-state';
import {
  memo,
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type ReactNode,
  type Ref,
} from 'react';
import { markdownOf } from '#shared/documents/index.ts';
import type { AiAssistAction } from '#shared/schemas/aiAssist.ts';
import { useTheme } from '#renderer/shell/theme.tsx';
import { isWriting } from '#renderer/ui/pageFocus.ts';
import { Notice, ReadOnlyText } from '../page/Notice.tsx';
import { amountColumns } from './amountColumns.ts';
import { DocumentEditorQuickBar, type QuickBarProps } from './DocumentEditorQuickBar.tsx';
import { createEditorSchema, type Editor } from './editorSchema.ts';
import { readBlocks, showOutsideContent } from './loadBlocks.ts';
import { pasteHandler } from './paste.ts';
import { extractFirstHeadingLevel1PlainText, firstLineOf, serializeBlocks } from './storedBlocks.ts';

const TITLE_PAUSE_MS = 400;

export interface EditorCursor {
  position: () => number;
}

export interface DocumentEditorProps extends QuickBarProps {
  /** The stored text. Anything but the text that was last emitted counts as written by somebody else. */
  content: string;
  isEditable: boolean;
  onChange: (content: string) => void;
  syncNameFromFirstHeading?: boolean;
  /** Also from the first line, while there is no heading. */
  orFromFirstLine?: boolean;
  onDerivedTitleChange?: (title: string | null) => void;
  /** Told whether the editor holds an edit that it cannot emit. */
  onRefusedChange?: (isRefused: boolean) => void;
  /** Stores a pasted or chosen file and answers its address. Read once, when the editor opens. */
  uploadFile?: (file: File) => Promise<string>;
  /** The owner goes on writing here, unless they have begun to write elsewhere while it loaded. */
  autoFocus?: boolean;
  /** Where they go on, as a `ref` told it. Otherwise at the end. */
  cursor?: number | undefined;
  ref?: Ref<EditorCursor>;
  /** False when the children bring one of their own. */
  slashMenu?: boolean;
  /** Drawn inside the editor's context. Keep the element the same between keys. */
  children?: ReactNode;
}

/** Edits a block document and emits its stored text; saving it is the host's. */
export function DocumentEditor(props: DocumentEditorProps) {
  const { content } = props;
  const [opened, setOpened] = useState(() => open(props));
  if (!opened.editor && opened.content !== content) setOpened(open(props));

  if (!opened.editor) {
    // An editor that left out what it does not know would delete it with the first save.
    return (
      <ReadOnlyText text={markdownOf(content, 'blocknote')}>
        This document holds something that the editor cannot show, so it is read-only. Nothing in it has been
        changed.
      </ReadOnlyText>
    );
  }
  return <OpenEditor {...props} editor={opened.editor} onUnreadable={() => setOpened({ content })} />;
}

function open({ content, uploadFile }: DocumentEditorProps): { content: string; editor?: Editor } {
  try {
    const editor = BlockNoteEditor.create({
      schema: createEditorSchema(),
      initialContent: readBlocks(content),
      tables: { headers: true, splitCells: true, cellBackgroundColor: true, cellTextColor: true },
      domAttributes: { editor: { 'aria-label': 'Document text', 'aria-multiline': 'true' } },
      pasteHandler,
      uploadFile,
      extensions: [amountColumns],
    });
    return { content, editor };
  } catch {
    return { content };
  }
}

function OpenEditor({
  editor,
  onUnreadable,
  content,
  isEditable,
  onChange,
  syncNameFromFirstHeading = false,
  orFromFirstLine = false,
  onDerivedTitleChange,
  onRefusedChange,
  autoFocus = false,
  cursor,
  ref,
  aiEnabled,
  onAiQuickAction,
  slashMenu,
  children,
}: DocumentEditorProps & { editor: Editor; onUnreadable: () => void }) {
  const [isRefused, setIsRefused] = useState(false);
  const lastText = useRef(content);
  // The editor spells a document in its own way; while that is all it has done, it emits the text it was given.
  const loaded = useRef<{ given: string; spelled: string | undefined }>(undefined);
  const isLoading = useRef(false);
  const title = useRef<{ timer?: ReturnType<typeof setTimeout>; reported?: string | null }>({});

  const showRefusal = useEffectEvent((refused: boolean) => {
    setIsRefused(refused);
    onRefusedChange?.(refused);
  });

  const reportTitle = useEffectEvent((text: string | null) => {
    if (text === title.current.reported) return;
    title.current.reported = text;
    onDerivedTitleChange?.(text);
  });

  const emit = useEffectEvent(() => {
    if (isLoading.current) return;
    const stored = serializeBlocks(editor.document);
    showRefusal(!stored);
    if (!stored) return;
    const text = stored.text === loaded.current?.spelled ? loaded.current.given : stored.text;
    // A proposal or a lock is no edit. Said again, the text would replace a newer one that is about to be shown.
    if (text === lastText.current) return;
    lastText.current = text;
    onChange(text);
    if (!syncNameFromFirstHeading || !isEditable) return;
    const { document } = stored;
    const name =
      extractFirstHeadingLevel1PlainText(document) ?? (orFromFirstLine ? firstLineOf(document) : null);
    clearTimeout(title.current.timer);
    title.current.timer = setTimeout(() => reportTitle(name), TITLE_PAUSE_MS);
  });

  const load = useEffectEvent((given: string) => {
    if (loaded.current && given === lastText.current) return;
    isLoading.current = true;
    try {
      if (loaded.current) showOutsideContent(editor, given);
      lastText.current = given;
      loaded.current = { given, spelled: serializeBlocks(editor.document)?.text };
      showRefusal(false);
    } catch {
      onUnreadable();
    } finally {
      isLoading.current = false;
    }
  });

  // Before the next key can arrive, which would be typed into the older text.
  // oxlint-disable-next-line react/set-state-in-effect -- the editor stands outside React, and may refuse the text
  useLayoutEffect(() => load(content), [content]);

  const takeFocus = useEffectEvent(() => {
    if (!autoFocus || isWriting()) return;
    editor.transact((change) => {
      const { doc } = change;
      const isThere = cursor !== undefined && cursor <= doc.content.size;
      change.setSelection(isThere ? Selection.near(doc.resolve(cursor)) : Selection.atEnd(doc));
    });
    editor.focus();
  });
  useEffect(() => takeFocus(), []);
  useImperativeHandle(ref, () => ({ position: () => editor.prosemirrorState.selection.head }), [editor]);

  useEffect(() => {
    const pendingTitle = title.current;
    const stop = editor.onChange(() => emit());
    return () => {
      stop();
      clearTimeout(pendingTitle.timer);
    };
  }, [editor]);

  const quickAction = useRef(onAiQuickAction);
  useEffect(() => void (quickAction.current = onAiQuickAction));
  const runQuickAction = useCallback((action: AiAssistAction) => quickAction.current?.(action), []);

  return (
    <EditorView {...{ editor, isEditable, isRefused, aiEnabled, slashMenu }} onAiQuickAction={runQuickAction}>
      {children}
    </EditorView>
  );
}

type EditorViewProps = Pick<
  DocumentEditorProps,
  'isEditable' | 'slashMenu' | 'children' | keyof QuickBarProps
> & {
  editor: Editor;
  isRefused: boolean;
};

/** The host draws again at every key. The editor's bars and menus, which follow it by themselves, must not. */
const EditorView = memo(function EditorView({
  editor,
  isEditable,
  isRefused,
  aiEnabled,
  onAiQuickAction,
  slashMenu,
  children,
}: EditorViewProps) {
  const { theme } = useTheme();
  return (
    <BlockNoteView
      editor={editor}
      editable={isEditable}
      theme={theme}
      renderEditor={false}
      formattingToolbar={false}
      slashMenu={slashMenu}
      className="document-editor flex min-h-0 flex-1 flex-col"
    >
      {isEditable && <DocumentEditorQuickBar aiEnabled={aiEnabled} onAiQuickAction={onAiQuickAction} />}
      {isRefused && (
        <Notice tone="failed">
          Your last edit cannot be stored, and nothing you type after it will be. Undo it to go on.
        </Notice>
      )}
      <div className="min-h-0 flex-1 overflow-auto">
        <BlockNoteViewEditor />
      </div>
      {children}
    </BlockNoteView>
  );
});
