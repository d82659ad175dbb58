import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { DatasetsPanel } from './DatasetsPanel.tsx';

const press = (name: string, role: 'button' | 'menuitem' = 'button') =>
  page.getByRole(role, { name, exact: true }).click();

test('a table is kept once, and deleted only after a yes', async () => {
  let rows = [{ id: 'd', name: 'sales', rowCount: 1_200_000, scopeKind: 'run', schema: [] }];
  const { main } = await renderInWindow(<DatasetsPanel />, {
    answers: {
      'datasets.listAll': () => rows,
      'datasets.promote': () => (rows = rows.map((row) => ({ ...row, scopeKind: 'workspace' }))),
      'datasets.drop': () => (rows = []),
    },
  });
  await press('Manage tables');
  await press('Actions for sales');
  await press('Keep', 'menuitem');
  await expect.element(page.getByRole('button', { name: /1,200,000 rows.*kept/ })).toBeVisible();

  await press('Actions for sales');
  await expect.element(page.getByRole('menuitem', { name: 'Keep' })).toBeDisabled();
  await press('Delete', 'menuitem');
  expect(main.calls.map(({ path }) => path)).not.toContain('datasets.drop');
  await press('Delete');
  await expect.element(page.getByText(/No lists yet/)).toBeVisible();
});

test('a database that refuses keeps the form, and one that answers is listed', async () => {
  const connections: object[] = [];
  const { main } = await renderInWindow(<DatasetsPanel />, {
    answers: {
      'datasets.listConnections': () => [...connections],
      'datasets.addPostgresConnection': () => Promise.reject(new Error('The password was refused.')),
    },
  });
  await press('Connections');
  await press('Add Postgres…');
  await page.getByLabelText('Name').fill('Shop');
  await page.getByLabelText('Connection string').fill('postgres://shop');
  await press('Connect');
  await expect.element(page.getByText('The password was refused.')).toBeVisible();

  main.answer('datasets.addPostgresConnection', () =>
    connections.push({ id: 'c', name: 'Shop', type: 'postgres' }),
  );
  await press('Connect');
  await expect.element(page.getByRole('button', { name: 'Remove Shop' })).toBeVisible();
});
