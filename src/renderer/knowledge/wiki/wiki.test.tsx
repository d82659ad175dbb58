/*
 * Checks which pages the wiki lists for a search and filter, and how a page body is drawn and its
 * links followed. The list cases run on the shared entities and projections below, while the body
 * case renders in a browser and clicks.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { Entity, Projection } from '../graph/entities.ts';
import { WikiBody } from './WikiBody.tsx';
import { listPages } from './wikiPages.ts';

/**
 * The tool never shows up in the expected lists. The product has no filter of its own, so it
 * appears only under "all".
 */
const entities = [
  { id: 'dana', type: 'person', canonicalName: 'Dana', summary: 'Likes calls' },
  { id: 'saw', type: 'tool', canonicalName: 'Dana’s saw' },
  { id: 'sign', type: 'product', canonicalName: 'Sign' },
] as Entity[];
const projections = [
  { id: 'likes', kind: 'topic', key: 'preferences', title: 'Preferences', body: 'Calls, not mail' },
  { id: 'page', kind: 'entity', key: 'dana', title: 'Dana', body: 'Calls' },
] as Projection[];

// Searching "calls" finds just the topic, although Dana's summary and page body hold that word
// too: entities are matched by name alone.
test.each([
  ['', 'all', ['entity:dana', 'entity:sign', 'topic:likes']],
  ['', 'person', ['entity:dana']],
  ['', 'preferences', ['topic:likes']],
  [' DANA ', 'all', ['entity:dana']],
  ['calls', 'all', ['topic:likes']],
])('the search "%s" under %s lists %j', (search, filter, ids) => {
  expect(listPages(entities, projections, search, filter).map(({ id }) => id)).toEqual(ids);
});

// Kemi has no page, so that name loses its brackets and stays plain text. Inside the heading the
// brackets are kept and no link is made, which leaves exactly one button to click.
test('only a whole link to a page that exists can be followed', async () => {
  const onNavigate = vi.fn<(name: string) => void>();
  const body = ['## [[Dana]]', '- [[Dana]] and [[Kemi]]', '[[]] [[Dana] <b>', '#tag', '-----'].join('\n');
  const screen = await render(
    <WikiBody body={body} hasPage={(name) => name === 'Dana'} onNavigate={onNavigate} />,
  );
  const blocks = [...screen.container.firstElementChild!.children];
  expect(blocks.map(({ tagName, textContent }) => `${tagName} ${textContent}`)).toEqual([
    'H3 [[Dana]]',
    'P •Dana and Kemi',
    'P [[]] [[Dana] <b>',
    'P #tag',
    'HR ',
  ]);
  await screen.getByRole('button').click();
  expect(onNavigate).toHaveBeenCalledExactlyOnceWith('Dana');
});
