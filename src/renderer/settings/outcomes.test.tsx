import { expect, it } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { ActivityLogSection } from './ActivityLogSection.tsx';
import { AddCustomCredentialDialog } from './credentials/CustomEditor.tsx';
import { installedMessage } from './plugins/installing.tsx';

it.each([
  [true, '2 compliance action(s) were not recorded. See manifest.json.'],
  [false, 'Integrity check FAILED — see manifest.json.'],
])('an export of the activity log with gaps says which (chain verified: %s)', async (ok, description) => {
  const manifest = {
    completeness: 'incomplete',
    counts: { auditEvents: 7 },
    chain: { ok },
    unrecordedComplianceActions: 2,
  };
  const { screen } = await renderInWindow(<ActivityLogSection />, {
    answers: { 'audit.exportBundleInteractive': () => ({ cancelled: false, manifest }) },
  });
  await screen.getByRole('button', { name: 'Export' }).click();
  await expect.element(screen.getByText(description)).toBeVisible();
  await expect.element(screen.getByText('Exported 7 events, with gaps').first()).toBeVisible();
});

it.each([
  [{ agents: 1, hooks: 0 }, 0, 'Installed 1 item'],
  [{ agents: 1, hooks: 2 }, 1, 'Installed 3 items (1 duplicate skipped)'],
  [{ agents: 0 }, 2, 'Installed 0 items (2 duplicates skipped)'],
])('an install of %j with %i duplicates', (imported, skippedDuplicates, message) => {
  expect(installedMessage({ imported, skippedDuplicates })).toBe(message);
});

it('says that a new credential takes the place of a stored one', async () => {
  const nothing = () => {};
  const { screen } = await renderInWindow(
    <AddCustomCredentialDialog initialName="supplier" onSaved={nothing} onClose={nothing} />,
    { answers: { 'websiteCredentials.list': () => [{ name: 'supplier', fields: ['apiKey'] }] } },
  );
  const warning = screen.getByText(/^Replaces the value/);
  await expect.element(warning).toBeVisible();
  await screen.getByLabelText('Field').fill('password');
  await expect.element(warning).not.toBeInTheDocument();
});
