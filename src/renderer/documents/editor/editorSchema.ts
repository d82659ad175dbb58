/*
 * Defines what a document in the editor may contain: BlockNote's default blocks and inline
 * content, joined by sourced claims, proposals and a code block with highlighting.
 * `createEditorSchema` builds the set anew at each call, and the `Editor` type is derived from its
 * result, so a kind added there is typed wherever the editor is used.
 */
import { codeBlockOptions } from '@blocknote/code-block';
import {
  BlockNoteSchema,
  createCodeBlockSpec,
  defaultBlockSpecs,
  defaultInlineContentSpecs,
} from '@blocknote/core';
import {
  sourcedClaimBlockSpec,
  sourcedClaimInlineSpec,
  sourcedClaimNarrativeSpec,
} from '../claims/claimSpecs.tsx';
import { aiGhostSpec, copilotEditSpec, tailorSuggestionSpec } from '../proposals/proposalSpecs.tsx';

/** Each token gets the colours of both themes, and the style sheet picks one. */
async function createHighlighter() {
  const highlighter = await codeBlockOptions.createHighlighter();
  const themes = { light: 'github-light', dark: 'github-dark' } as const;
  // `defaultColor: false` makes Shiki write both themes as CSS variables instead of fixing one as
  // the inline colour. Of the caller's options only `lang` is passed on, so a theme asked for
  // there has no effect.
  const codeToTokens: typeof highlighter.codeToTokens = (code, { lang }) =>
    highlighter.codeToTokens(code, { lang, themes, defaultColor: false });
  return { ...highlighter, codeToTokens };
}

function highlightedCodeBlock() {
  const spec = createCodeBlockSpec({ ...codeBlockOptions, createHighlighter, defaultLanguage: 'text' });
  const { render } = spec.implementation;
  // The original `render` is taken out first, since the wrapper would otherwise call itself. It is
  // a plain `function` so that `this` can be handed on to it.
  spec.implementation.render = function (...args) {
    const view = render.apply(this, args);
    // Gives the language picker a name for screen readers, and passes over a view that has no
    // picker.
    view.dom.querySelector('select')?.setAttribute('aria-label', 'Language');
    return view;
  };
  return spec;
}

/** The kinds of blocks that the editor can show. A document that holds another is shown as text. */
export const createEditorSchema = () =>
  BlockNoteSchema.create({
    inlineContentSpecs: {
      ...defaultInlineContentSpecs,
      sourcedClaimInline: sourcedClaimInlineSpec,
      sourcedClaimNarrative: sourcedClaimNarrativeSpec,
    },
    blockSpecs: {
      ...defaultBlockSpecs,
      codeBlock: highlightedCodeBlock(),
      sourcedClaimBlock: sourcedClaimBlockSpec(),
      aiGhost: aiGhostSpec(),
      tailorSuggestion: tailorSuggestionSpec(),
      copilotEdit: copilotEditSpec(),
    },
  });

export type Editor = ReturnType<typeof createEditorSchema>['BlockNoteEditor'];
