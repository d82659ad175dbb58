import { loadMarkdownBody } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { lazyPart } from '#renderer/ui/lazyPart.tsx';
import type { DecisionCard } from '#shared/feed/index.ts';

// Not every day brings one of these, and Home is the first screen.
export const DynamicPanelHost = lazyPart(
  async () => (await import('#renderer/chat/panels/DynamicPanelHost.tsx')).DynamicPanelHost,
);
export const SetupCardBody = lazyPart(async () => (await import('../setup/SetupCardBody.tsx')).SetupCardBody);

export const hasBody = ({ kind, panel, setup }: DecisionCard): boolean =>
  Boolean(panel ?? setup) || kind === 'approval';

/** Home waits for these before it shows such a card: a body that came later would push the next cards down. */
export const loadCardBodies = () =>
  Promise.all([loadMarkdownBody(), DynamicPanelHost.load(), SetupCardBody.load()]);
