/*
 * Drives the title field of the editor in a browser and checks which edits reach the update call.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { ListedDoc } from '#renderer/knowledge/library/model.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { DocEditor } from './DocEditor.tsx';

test('a title is stored trimmed, and not when it is blank, unchanged or taken back', async () => {
  const doc = { id: 'd', title: 'Prices', active: true, activationMode: 'always' } as ListedDoc;
  const { main } = await renderInWindow(<DocEditor item={{ kind: 'doc', doc }} hideMetadata />, {
    answers: { 'knowledgeDocs.update': () => doc },
  });
  const title = page.getByRole('textbox', { name: 'Title' });
  const enter = async (text: string, key: string) => {
    await title.fill(text);
    await userEvent.keyboard(`{${key}}`);
  };
  // Trimmed, the first is empty and the second is "Prices" again, so neither is sent, and Escape
  // throws "Other" away.
  await enter('  ', 'Enter');
  await enter('Prices ', 'Enter');
  await enter('Other', 'Escape');
  await expect.element(title).toHaveValue('Prices');
  await enter(' Rates ', 'Enter');
  // The whole list of calls is compared, so a call from one of the three earlier edits would fail
  // here too.
  await expect
    .poll(() => main.calls.filter(({ path }) => path === 'knowledgeDocs.update').map(({ input }) => input))
    .toEqual([{ id: 'd', title: 'Rates' }]);
});
