import { createElement, type SlideElement } from '#shared/slides/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { dataUrlOf } from '../page/dataUrlOf.ts';
import { insertElements } from './commands.ts';
import type { DeckStore } from './deckStore.ts';

/** The most of a slide's width and height that a new picture takes. */
const PICTURE_SHARE = 0.6;

export type Pictures = ReturnType<typeof usePictures>;

const attachmentOf = ({ content }: SlideElement) =>
  content.kind === 'image' && content.src.startsWith('tavrin-attachment:') ? content : undefined;

/** Pictures are stored beside the deck, whose text is written anew at every key. */
export function usePictures(store: DeckStore, artifactId: string | undefined) {
  const { client } = api.useUtils();
  const add = async (file: File) => {
    if (!artifactId) return;
    const src = await client.artifacts.attachImage.mutate({ artifactId, dataUrl: await dataUrlOf(file) });
    const picture = await createImageBitmap(file);
    const { deck } = store.getState();
    const scale = Math.min(
      1,
      PICTURE_SHARE * Math.min(deck.width / picture.width, deck.height / picture.height),
    );
    const [w, h] = [picture.width * scale, picture.height * scale];
    const element = createElement(deck, { content: { kind: 'image', src, originalName: file.name } });
    insertElements(store, [
      { ...element, rect: { x: (deck.width - w) / 2, y: (deck.height - h) / 2, w, h } },
    ]);
  };
  const own = async (element: SlideElement): Promise<SlideElement> => {
    const content = attachmentOf(element);
    if (!content || !artifactId) return element;
    const src = await client.artifacts.attachImage.mutate({ artifactId, dataUrl: content.src });
    return { ...element, content: { ...content, src } };
  };
  return {
    addFiles: (files: File[]) => {
      for (const file of files) add(file).catch(toastError);
    },
    /** Pasted pictures become this deck's own first. Without any, `insert` runs before the next key. */
    adopt: (elements: SlideElement[], insert: (elements: SlideElement[]) => void) => {
      if (elements.some(attachmentOf)) Promise.all(elements.map(own)).then(insert).catch(toastError);
      else insert(elements);
    },
  };
}
