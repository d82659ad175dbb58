/** The nodes through which the editor shows sourced claims. */
import type { BlockNoteEditor } from '@blocknote/core';
import { createReactBlockSpec, createReactInlineContentSpec } from '@blocknote/react';
import { formatValue } from '#shared/documents/claimValue.ts';
import { useSourcedClaim } from './claimStore.ts';
import {
  SourcedClaimBlockTable,
  SourcedClaimInlineChip,
  SourcedClaimNarrativeSpan,
} from './claimSurfaces.tsx';

/**
 * One definition shared by the three specs, whose render functions test the id before they look up
 * a claim.
 */
const id = { default: '' };

/** Wherever in the document it stands: a value goes, and a passage stays as plain text. */
function removeInlineContent(editor: Pick<BlockNoteEditor, 'transact' | 'focus'>, claimId: string): void {
  // The walk goes over the document as it was before the transaction, so its positions hold still
  // while the replacements pile up; the mapping carries each one to where it is now. If a passage
  // at 10 shrinks from size 7 to 5, a match at 30 is replaced at 28.
  editor.transact((tr) => {
    tr.before.descendants((node, start) => {
      // Blocks have ids as well, so only inline nodes are compared. Returning true leads on into
      // the children.
      if (!node.isInline || node.attrs.id !== claimId) return true;
      // A value has no content and vanishes; a passage is replaced by its own words.
      tr.replaceWith(tr.mapping.map(start), tr.mapping.map(start + node.nodeSize), node.content);
      return false;
    });
  });
  // The click on Remove took place outside the text, so the focus is handed back.
  editor.focus();
}

const WithoutId = ({ children }: { children: string }) => (
  <span className="font-sans text-small text-failed-ink">{children}</span>
);

/** What another program gets when a claim is copied. */
function CopiedValue({ claimId }: { claimId: string }) {
  // Reads the store without starting a search: a claim that is not loaded is copied as an empty
  // span.
  const claim = useSourcedClaim(claimId);
  return <span>{claim && formatValue(claim)}</span>;
}

export const sourcedClaimInlineSpec = createReactInlineContentSpec(
  { type: 'sourcedClaimInline', propSchema: { id, render: { default: 'inline' } }, content: 'none' },
  {
    render: ({ inlineContent: { props }, editor }) =>
      props.id ? (
        <SourcedClaimInlineChip claimId={props.id} onDelete={() => removeInlineContent(editor, props.id)} />
      ) : (
        <WithoutId>[claim missing id]</WithoutId>
      ),
    toExternalHTML: ({ inlineContent }) => <CopiedValue claimId={inlineContent.props.id} />,
  },
);

export const sourcedClaimNarrativeSpec = createReactInlineContentSpec(
  { type: 'sourcedClaimNarrative', propSchema: { id }, content: 'styled' },
  {
    // The words belong to the document and are shown even without an id. The editor puts them in
    // the element that holds contentRef.
    render: ({ inlineContent: { props, content }, editor, contentRef }) =>
      props.id ? (
        <SourcedClaimNarrativeSpan
          claimId={props.id}
          words={content.map(({ text }) => text).join('')}
          onDelete={() => removeInlineContent(editor, props.id)}
        >
          <span ref={contentRef} />
        </SourcedClaimNarrativeSpan>
      ) : (
        <span ref={contentRef} />
      ),
    toExternalHTML: ({ contentRef }) => <span ref={contentRef} />,
  },
);

export const sourcedClaimBlockSpec = createReactBlockSpec(
  { type: 'sourcedClaimBlock', propSchema: { id, render: { default: 'block' } }, content: 'none' },
  {
    // Blocks nested under the table move up into its place instead of going with it.
    render: ({ block, editor }) =>
      block.props.id ? (
        <SourcedClaimBlockTable
          claimId={block.props.id}
          onDelete={() => editor.replaceBlocks([block], block.children)}
        />
      ) : (
        <WithoutId>[block claim missing id]</WithoutId>
      ),
  },
);
