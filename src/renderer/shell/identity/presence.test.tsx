/*
 * Checks the offer to set up a room for an agent, and the card on which an agent or the assistant
 * is edited. showOffers renders a free and a busy agent side by side and prints the current
 * address as text, so that a navigation can be read off the page. The card tests read and write
 * one object, so a saved change comes back with the next fetch.
 */
import { expect, it } from 'vitest';
import { useLocation } from 'react-router';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { AddToTeamButton, AddToTeamOffer } from './AddToTeamOffer.tsx';
import { AssistantPresenceCard } from './AssistantPresenceCard.tsx';

const Address = () => <p>{useLocation().pathname + useLocation().search}</p>;

async function showOffers({ oneTeammate = true, agentName = 'Odile' } = {}) {
  // 'busy' is in the second of two rooms and 'free' in neither, so a search that stopped at the
  // first room would be caught.
  const crew = [{ agentId: 'busy' }];
  const window = await renderInWindow(
    <>
      <AddToTeamButton agentId="free" />
      <AddToTeamButton agentId="busy" />
      <AddToTeamOffer agentId="free" agentName={agentName} />
      <Address />
    </>,
    {
      answers: {
        'settings.getOneTeammateEnabled': () => oneTeammate,
        'programs.crewDirectory': () => [{ crew: [] }, { crew }],
      },
    },
  );
  return { ...window, button: window.screen.getByRole('button', { name: 'Set up a room' }) };
}

it('offers a room to an agent that works in none, until the owner closes the offer', async () => {
  const first = await showOffers();
  const line = first.screen.getByText('Odile has no room yet.');
  await expect.element(line).toBeVisible();
  await userEvent.click(first.screen.getByRole('button', { name: 'Close' }));
  await expect.element(line).not.toBeInTheDocument();
  await first.screen.unmount();

  // Rendered anew to show that closing the offer outlasts the component, while the button is still
  // there.
  const again = await showOffers();
  // A click needs exactly one match, so this also fails if 'busy' gets a button.
  await userEvent.click(again.button);
  await expect.element(again.screen.getByText('/programs/new?lead=free')).toBeVisible();
  await expect.element(again.screen.getByText(/has no room yet/)).not.toBeInTheDocument();
});

it('does not ask who works where while rooms are not led by one teammate', async () => {
  const { main, button } = await showOffers({ oneTeammate: false });
  // Waits for some call first; on an empty list the last check would pass before anything had been
  // asked.
  await expect.poll(() => main.calls.length).toBeGreaterThan(0);
  await expect.element(button).not.toBeInTheDocument();
  expect(main.calls.map(({ path }) => path)).not.toContain('programs.crewDirectory');
});

it('shows how an agent works and saves each change at once', async () => {
  // Changed in place by the update answer. Planning starts on 'auto', so the switch begins off and
  // one click turns it on.
  const agent = {
    id: 'a',
    name: 'Odile',
    role: 'Bookkeeping',
    avatar: '',
    writingStyle: '',
    outputLength: 'standard',
    planApproval: 'auto',
  };
  const { screen, main } = await renderInWindow(
    <AssistantPresenceCard agent={agent}>
      <button type="button">Odile</button>
    </AssistantPresenceCard>,
    {
      answers: {
        'agents.getById': () => ({ ...agent }),
        'agents.update': (changes) => Object.assign(agent, changes),
      },
    },
  );
  await userEvent.click(screen.getByRole('button', { name: 'Odile' }));
  await userEvent.click(screen.getByRole('switch', { name: 'Ask me before carrying out a plan' }));
  await expect.element(screen.getByRole('switch')).toBeChecked();
  // Committed without Enter: filling the name next takes the focus away from this field.
  await userEvent.fill(screen.getByRole('textbox', { name: 'Writing style' }), 'Dry');
  const name = screen.getByRole('textbox', { name: 'Name' });
  // A blank name is refused: the stored one returns, and the calls below hold no change of name.
  await userEvent.fill(name, ' ');
  await userEvent.keyboard('{Enter}');
  await expect.element(name).toHaveValue('Odile');
  expect(accessibilityFindings(document.body)).toEqual([]);
  await userEvent.click(screen.getByRole('button', { name: 'Done' }));
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  // The whole list is compared, so each change must go out once, in order, and with nothing but
  // its own field beside the id.
  expect(main.calls.filter(({ path }) => path === 'agents.update').map(({ input }) => input)).toEqual([
    { id: 'a', planApproval: 'require_approval' },
    { id: 'a', writingStyle: 'Dry' },
  ]);
});

it('does the same for the assistant', async () => {
  // Without an agent the card works on this persona, through the settings procedures instead of
  // those for agents.
  const persona = { name: 'AI Assistant', avatar: '🦉', writingStyle: '', outputLength: 'standard' };
  const { screen } = await renderInWindow(
    <AssistantPresenceCard agent={null}>
      <button type="button">Assistant</button>
    </AssistantPresenceCard>,
    {
      answers: {
        'settings.getAssistantPersona': () => ({ ...persona }),
        'settings.setAssistantPersona': (changes) => void Object.assign(persona, changes),
      },
    },
  );
  await userEvent.click(screen.getByRole('button', { name: 'Assistant' }));
  await userEvent.fill(screen.getByRole('textbox', { name: 'Name' }), 'Pim');
  // Tab both commits the name and moves on to the next control.
  await userEvent.keyboard('{Tab}');
  // Matches the heading, since an input's value is not text. It shows the persona's name, so 'Pim'
  // has been saved and fetched by then.
  await expect.element(screen.getByText('Pim', { exact: true })).toBeVisible();
  // The new data must not take the focus from where Tab put it.
  await expect.element(screen.getByRole('combobox', { name: 'Answers' })).toHaveFocus();
});
