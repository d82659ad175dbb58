import { loadMarkdownBody } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { lazyPart } from '#renderer/ui/lazyPart.tsx';
import type { DecisionCard } from '#shared/feed/index.ts';

// Not every day brings one of these, and Home is the first screen.
export const DynamicPanelHost = lazyPart(
  async () => (await import('#renderer/chat/panels/DynamicPanelHost.tsx')).DynamicPanelHost,
);
export const SetupCardBody = lazyPart(async () => (await import('../setup/SetupCardBody.tsx')).SetupCardBody);

type Card = Pick<DecisionCard, 'kind' | 'panel' | 'setup'>;

const bodies = {
  markdown: {
    load: loadMarkdownBody,
    isIn: ({ kind, panel }: Card) => Boolean(panel) || kind === 'approval',
  },
  panel: { load: DynamicPanelHost.load, isIn: ({ panel }: Card) => Boolean(panel) },
  setup: { load: SetupCardBody.load, isIn: ({ setup }: Card) => Boolean(setup) },
};

type Body = keyof typeof bodies;

export const bodiesOf = (cards: readonly Card[]): Body[] =>
  (Object.keys(bodies) as Body[]).filter((body) => cards.some(bodies[body].isIn));

/** Home waits for these before it shows such a card: a body that came later would push the next cards down. */
export const loadBodies = (needed: readonly Body[]): Promise<unknown> =>
  Promise.all(needed.map((body) => bodies[body].load()));
