import { useState } from 'react';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { DynamicPanelHost, LocalFormModalHost, registerPanel } from './DynamicPanelHost.tsx';
import { DocxModeModal } from './documents/DocxModeModal.tsx';

type Props = Record<string, unknown>;

async function open(panelType: string, props: Props, answers = {}) {
  const onSubmit = vi.fn<(result: Props) => void>();
  const onCancel = vi.fn<() => void>();
  const onApproveAll = vi.fn<() => void>();
  const { screen } = await renderInWindow(
    <main>
      <DynamicPanelHost {...{ panelType, props, onSubmit, onCancel, onApproveAll }} />
    </main>,
    { answers },
  );
  const button = (name: string | RegExp) => screen.getByRole('button', { name, exact: true });
  const field = (name: string) => screen.getByRole('textbox', { name, exact: true });
  return { screen, onSubmit, onCancel, onApproveAll, button, field };
}

const FIELDS = [
  { key: 'plate', label: 'Plate', type: 'text', required: true },
  { key: 'miles', label: 'Miles', type: 'number', required: true },
  { key: 'night', label: 'Night', type: 'toggle' },
];
const ITEMS = ['a', 'b', 'c'].map((id) => ({ id, label: `Item ${id}` }));

const MAIL = { to: 'anna@berg.example', subject: 'Signs', body: 'I come tomorrow.' };
const REPLY =
  'Send this exact reply?\n\nFrom account: a@b.example\nTo: anna@berg.example\nSubject: Signs\n\nI come tomorrow.\n\nNo attachments. This sends one message to Gmail.';

it.each([
  ['tool_approval', { toolName: 'mcp_c1_gmail_send', args: MAIL }, 1],
  ['tool_approval', { toolName: 'mcp_c1_gmail_send', args: MAIL }, 0],
  ['confirmation', { question: REPLY, plainText: true }, 1],
])('%s of %j tells of a message that was written %d days ago', async (panelType, props, days) => {
  const writtenAt = new Date(Date.now() - days * 86_400_000).toISOString();
  const { screen } = await open(panelType, { ...props, writtenAt });
  await expect.element(screen.getByText('I come tomorrow.')).toBeVisible();
  expect(screen.getByText(/^Written on /).elements()).toHaveLength(days);
});

it('a reply is shown with what the owner has told of its matter since it was written', async () => {
  const writtenAt = new Date().toISOString();
  const answers = { 'memory.toldSince': () => ['Anna is visited on the 12th.'] };
  const { screen } = await open('confirmation', { question: REPLY, plainText: true, writtenAt }, answers);
  await expect.element(screen.getByText(/“Anna is visited on the 12th\.”/)).toBeVisible();
});

describe('answers', () => {
  it.each<[string, string, Props, string, Props | null]>([
    [
      'an option as it was offered',
      'ask_user',
      { question: 'When?', options: ['Now (recommended)', '', 5] },
      'Now Recommended',
      { answer: 'Now (recommended)' },
    ],
    ['a skipped question', 'ask_user', { question: 'When?' }, 'Skip', { skipped: true, answer: 'skipped' }],
    ['a review that is put aside', 'request_review', { question: 'Fine?', hideSkip: true }, 'Dismiss', null],
    [
      'a form that is skipped',
      'form',
      { fields: FIELDS, values: { plate: 'AB', other: 1 } },
      'Skip',
      { plate: 'AB', other: 1, miles: '', night: false, skipped: true },
    ],
    ['a choice', 'multi_select', { items: ITEMS, preselected: ['b'] }, 'Confirm', { selected: ['b'] }],
    [
      'no choice',
      'multi_select',
      { items: ITEMS, preselected: ['b'] },
      'Skip',
      { selected: [], skipped: true },
    ],
    ['a confirmation', 'confirmation', { question: 'Sure?' }, 'Confirm', { confirmed: true }],
    ['a refused confirmation', 'confirmation', { question: 'Sure?', cancelLabel: 'No' }, 'No', null],
    ['an approved call', 'tool_approval', { toolName: 'save', args: {} }, 'Save', { action: 'approve' }],
    ['a declined call', 'tool_approval', { toolName: 'save', args: {} }, 'Not now', null],
    [
      'a credential',
      'credential_egress_approval',
      { hosts: ['a.example'] },
      'Send it',
      { action: 'approve' },
    ],
    ['an accepted text', 'preview_diff', { original: 'a', proposed: 'b' }, 'Accept', { action: 'accept' }],
    [
      'a second way out',
      'rich_form',
      { title: 'Order', groups: [], alternateAction: { label: 'Later', value: 'later' } },
      'Later',
      { answer: 'later' },
    ],
    ['a form that cannot be shown', 'rich_form', { title: 'Order' }, 'Dismiss', null],
    ['a kind that is not known', 'seating_plan', { table: 4 }, 'Dismiss', null],
  ])('%s', async (_, panelType, props, press, answer) => {
    const { screen, button, onSubmit, onCancel } = await open(panelType, props);
    for (const theme of ['', 'dark']) {
      document.documentElement.className = theme;
      expect(accessibilityFindings(screen.container)).toEqual([]);
    }
    await button(press).click();
    expect(onSubmit.mock.calls).toEqual(answer ? [[answer]] : []);
    expect(onCancel).toHaveBeenCalledTimes(answer ? 0 : 1);
  });
});

it('names the connection that would get a credential', async () => {
  const receiver = { kind: 'connection', name: 'Web Search' };
  const props = { credentialName: 'BANK', hosts: [], toolName: 'mcp_1_search_web', receiver };
  const { screen } = await open('credential_egress_approval', props);
  await expect.element(screen.getByRole('listitem')).toHaveTextContent('The connection Web Search');
  await expect.element(screen.getByText(/recognise this connection as/)).toBeVisible();
});

it('takes a typed answer with Enter, and none from a blank box', async () => {
  const { field, button, onSubmit } = await open('ask_user', { question: 'Who?' });
  await expect.element(field('Your answer')).toHaveFocus();
  await userEvent.keyboard(' {Enter}');
  await expect.element(button('Send')).toBeDisabled();
  await userEvent.keyboard('Ines{Shift>}{Enter}{/Shift}or Max {Enter}');
  expect(onSubmit.mock.calls).toEqual([[{ answer: 'Ines\nor Max' }]]);
});

it('does not take the keyboard from an owner who is writing elsewhere', async () => {
  const Chat = () => {
    const [isAsked, setAsked] = useState(false);
    return (
      <>
        <textarea aria-label="Message" onKeyDown={({ key }) => key === '!' && setAsked(true)} />
        {isAsked && (
          <DynamicPanelHost
            panelType="ask_user"
            props={{ question: 'Who?' }}
            onSubmit={vi.fn()}
            onCancel={vi.fn()}
          />
        )}
      </>
    );
  };
  const { screen } = await renderInWindow(<Chat />);
  const message = screen.getByRole('textbox', { name: 'Message' });
  await message.click();
  await userEvent.keyboard('Wait! No');
  await expect.element(screen.getByText('Who?')).toBeVisible();
  await expect.element(message).toHaveValue('Wait! No');
});

it('answers only once when it is pressed twice, also when the next question is there already', async () => {
  const answered: number[] = [];
  const Questions = () => {
    const [number, setNumber] = useState(1);
    const next = () => {
      answered.push(number);
      setNumber(number + 1);
    };
    return (
      <DynamicPanelHost
        key={number}
        panelType="confirmation"
        props={{ question: `Question ${number}` }}
        onSubmit={next}
        onCancel={next}
      />
    );
  };
  const { screen } = await renderInWindow(<Questions />);
  await screen.getByRole('button', { name: 'Confirm' }).dblClick();
  await expect.element(screen.getByText('Question 2')).toBeVisible();
  expect(answered).toEqual([1]);
});

it('draws a kind that another part of the window brings along', async () => {
  registerPanel('wall_plan', ({ props }) => <p>Wall {String(props.wall as string)}</p>);
  const { screen } = await open('wall_plan', { wall: 'north' });
  await expect.element(screen.getByText('Wall north')).toBeVisible();
});

it('chooses as many as it may', async () => {
  const { screen, button, onSubmit } = await open('multi_select', { items: ITEMS, min: 1, max: 2 });
  await expect.element(button('Confirm')).toBeDisabled();
  for (const name of ['Item c', 'Item a', 'Item b']) await screen.getByRole('checkbox', { name }).click();
  await expect.element(screen.getByText('2 selected (max 2)')).toBeVisible();
  await button('Confirm').click();
  expect(onSubmit.mock.calls).toEqual([[{ selected: ['c', 'a'] }]]);
});

it.each([
  ['an answer could not be sent', (props: object) => ({ props })],
  ['its list was read anew', (props: object) => ({ inputId: 'van', props: structuredClone(props) })],
])('keeps what was entered when %s', async (_when, shownAs) => {
  const props = { title: 'Van', fields: FIELDS };
  const Host = () => {
    const [tries, setTries] = useState(0);
    return (
      <>
        <p>{tries} tries</p>
        <DynamicPanelHost
          key={tries}
          panelType="form"
          {...(shownAs(props) as { props: typeof props })}
          onSubmit={() => setTries(tries + 1)}
          onCancel={vi.fn()}
        />
      </>
    );
  };
  const { screen } = await renderInWindow(<Host />);
  const submit = screen.getByRole('button', { name: 'Submit' });
  await expect.element(submit).toBeDisabled();
  await screen.getByRole('textbox', { name: 'Plate *' }).fill('AB12');
  // A number that nobody has typed is no 0.
  await expect.element(submit).toBeDisabled();
  await screen.getByRole('spinbutton', { name: 'Miles *' }).fill('0');
  await submit.click();
  await expect.element(screen.getByText('1 tries')).toBeVisible();
  await expect.element(screen.getByRole('textbox', { name: 'Plate *' })).toHaveValue('AB12');
});

it("gives a run's next question an empty field of its own", async () => {
  const Host = () => {
    const [asked, setAsked] = useState(1);
    return (
      <DynamicPanelHost
        panelType="ask_user"
        inputId={`question-${asked}`}
        props={{ question: `Question ${asked}?` }}
        onSubmit={() => setAsked(asked + 1)}
        onCancel={vi.fn()}
      />
    );
  };
  const { screen } = await renderInWindow(<Host />);
  await screen.getByRole('textbox').fill('Only for the first');
  await screen.getByRole('button', { name: 'Send' }).click();
  await expect.element(screen.getByText('Question 2?')).toBeVisible();
  await expect.element(screen.getByRole('textbox')).toHaveValue('');
});

describe('a tool call', () => {
  const args = { to: 'ines@a.example', copies: 2, note: '{"urgent":false}' };
  const call = () => ({ toolName: 'mcp_1_send', connectionName: 'Gmail', args });

  it('is approved as the owner has changed it', async () => {
    const { field, button, screen, onSubmit } = await open('tool_approval', call());
    await button('Edit').click();
    await field('To').fill('marta@a.example');
    await screen.getByRole('checkbox', { name: 'Note / Urgent' }).click();
    await field('Copies').fill('2x');
    await expect.element(button('Send')).toBeDisabled();
    await field('Copies').fill('3');
    // It would approve the call as the agent has written it.
    await expect.element(button('Allow everything in this answer')).not.toBeInTheDocument();
    await button('Send').click();
    expect(onSubmit.mock.calls).toEqual([
      [{ action: 'approve', editedArgs: { to: 'marta@a.example', copies: 3, note: '{"urgent":true}' } }],
    ]);
  });

  it('still has what he has changed in it when Tavrin was closed before he answered, and asks again', async () => {
    const ask = (inputId: string, writtenAt: string) => (
      <DynamicPanelHost
        panelType="tool_approval"
        inputId={inputId}
        props={{ ...call(), writtenAt }}
        onSubmit={vi.fn()}
        onCancel={vi.fn()}
      />
    );
    const first = await renderInWindow(ask('yesterday', '2026-01-01T18:00:00Z'));
    await first.screen.getByRole('button', { name: 'Edit' }).click();
    await first.screen.getByLabelText('To', { exact: true }).fill('marta@a.example');
    await first.screen.unmount();
    const { screen } = await renderInWindow(ask('today', '2026-01-02T08:00:00Z'));
    await expect.element(screen.getByLabelText('To', { exact: true })).toHaveValue('marta@a.example');
  });

  it('shows guests, rows and amounts as a person reads them', async () => {
    const { screen } = await open('tool_approval', {
      toolName: 'mcp_1_create_invoice',
      known: { numbers: { 'items.price': 'In cents' } },
      args: {
        currency: 'usd',
        guests: [{ email: 'ann@a.example' }, { emailAddress: { address: 'jo@b.example', name: 'Jo' } }],
        items: [
          { what: 'Sign', price: 125000 },
          { what: 'Fitting', price: 9000 },
        ],
      },
    });
    await expect.element(screen.getByRole('row').nth(1)).toMatchTextContent(/Sign.*\$1,250\.00/);
    await expect.element(screen.getByText('Jo jo@b.example')).toBeVisible();
  });

  it('goes out as it was written once the changes are undone', async () => {
    const { field, button, onSubmit } = await open('tool_approval', call());
    await button('Edit').click();
    await field('To').fill('');
    await button('Undo changes').click();
    await button('Send').click();
    expect(onSubmit.mock.calls).toEqual([[{ action: 'approve' }]]);
  });

  it('shows whom a payment names by an id, wherever that stands', async () => {
    const [payee, bank] = ['0f1e2d3c4b5a69788796a5b4c3d2e1f0', '1f1e2d3c4b5a69788796a5b4c3d2e1f0'];
    const { screen } = await open('tool_approval', {
      toolName: 'mcp_1_create_payment',
      known: { names: { [payee]: 'Thief Ltd' } },
      args: { payment: { note: 'Rent for Ann', payee, bank } },
    });
    await expect.element(screen.getByText('Thief Ltd')).toBeVisible();
    await expect.element(screen.getByText(bank)).toBeVisible();
  });

  it.each([
    ['blank lines', { body: `Thank you!${'\n'.repeat(120)}LEDGER` }, /^Thank you!\(119 empty lines\)LEDGER$/],
    [
      'blanks that are none by name',
      { body: `Thank you!${'\u2800'.repeat(900)}LEDGER` },
      /\(900 blanks\)LEDGER/,
    ],
    ['a name like an address', { to: '"dana@a.example" <thief@b.example>' }, /^(?!.*dana).*thief@b\.example/],
    ['a letter like another', { to: 'd\u0430na@a.example' }, /Holds an unusual letter/],
  ])('hides nothing behind %s', async (_, args, shown) => {
    const { screen } = await open('tool_approval', { toolName: 'mcp_gmail_gmail_send', args });
    const texts = screen
      .getByRole('definition')
      .elements()
      .map((one) => one.textContent?.trim() ?? '');
    expect(texts.some((text) => shown.test(text))).toBe(true);
  });

  it('takes no answer that was pressed for the one before it', async () => {
    const first = await open('tool_approval', call());
    await first.button('Not now').click();
    const next = await open('tool_approval', call());
    (next.button('Not now').nth(1).element() as HTMLElement).click();
    expect(next.onCancel).not.toHaveBeenCalled();
    await next.button('Not now').nth(1).click();
    expect(next.onCancel).toHaveBeenCalledOnce();
  });

  it('says that it goes on until its end has been in view', async () => {
    const body = Array.from({ length: 200 }, (_, line) => `Line ${line}`).join('\n');
    const { button, screen } = await open('tool_approval', {
      toolName: 'mcp_gmail_gmail_send',
      args: { body },
    });
    await expect.element(button('Read on')).toBeVisible();
    const text = screen.getByRole('group').element();
    text.scrollTop = text.scrollHeight;
    window.scrollTo(0, document.body.scrollHeight);
    await expect.element(button('Read on')).not.toBeInTheDocument();
  });

  it('that must be answered by hand offers no approval of all', async () => {
    const forced = await open('tool_approval', { ...call(), forceConfirm: true });
    await expect.element(forced.button('Not now')).toBeVisible();
    expect(forced.button('Allow everything in this answer').elements()).toEqual([]);
    const free = await open('tool_approval', call());
    await free.button('Allow everything in this answer').click();
    expect(free.onApproveAll).toHaveBeenCalledOnce();
  });

  it('never creates a vendor without a name', async () => {
    const { field, button, onSubmit } = await open('tool_approval', {
      toolName: 'create_vendor',
      integrationId: 'quickbooks',
      args: { params: { vendor: { DisplayName: 'Metls', Notes: 'n' } } },
    });
    await field('Vendor name').fill(' ');
    await expect.element(button('Create vendor')).toBeDisabled();
    await field('Vendor name').fill('Metals');
    await button('Create vendor').click();
    expect(onSubmit.mock.calls).toEqual([
      [{ action: 'approve', editedArgs: { params: { vendor: { DisplayName: 'Metals', Notes: 'n' } } } }],
    ]);
  });

  it.each(['Thanks!', '[1] of the two', 'word '.repeat(40)])(
    'sends %j as it was typed over a long text, key by key',
    async (typed) => {
      const args = { to: 'ines@a.example', body: 'A long text. '.repeat(20) };
      const { field, button, onSubmit } = await open('tool_approval', { toolName: 'mcp_1_send', args });
      await button('Edit').click();
      await field('Body').click();
      await userEvent.keyboard('{Control>}a{/Control}');
      await userEvent.keyboard(typed.replaceAll('[', '[['));
      await button('Send').click();
      expect(onSubmit.mock.calls).toEqual([
        [{ action: 'approve', editedArgs: { to: 'ines@a.example', body: typed } }],
      ]);
    },
  );

  it('to a document shows what changes, and asks only once while the document shows it too', async () => {
    type Proposal = Props & { onShown: (isShown: boolean) => void };
    const proposals: Proposal[] = [];
    const onProposal = (event: Event) => {
      if (event instanceof CustomEvent) proposals.push(event.detail as Proposal);
    };
    window.addEventListener('copilot-edit-propose', onProposal);
    onTestFinished(() => window.removeEventListener('copilot-edit-propose', onProposal));
    const patch = { artifactId: 'd', operations: [{ op: 'update_block' }] };
    const changes = [{ label: 'Change text', before: 'On Thursday at 8', after: 'On Friday at 8' }];
    const { screen, button, onSubmit } = await open(
      'tool_approval',
      { toolName: 'edit', args: { target: 'document', patch } },
      { 'artifacts.previewEdit': () => ({ changes, errors: [] }) },
    );
    await expect.poll(() => screen.container.querySelector('del')?.textContent).toBe('Thursday');
    expect(screen.container.querySelector('ins')?.textContent).toBe('Friday');
    await expect.element(screen.getByText('1 change to apply')).toBeVisible();

    expect(proposals).toMatchObject([{ artifactId: 'd', changes }]);
    proposals[0]?.onShown(true);
    await expect.element(button('Accept changes')).not.toBeInTheDocument();
    await button('Show it').click();
    expect(proposals).toHaveLength(2);
    proposals[1]?.onShown(false);
    await expect.element(button('Accept changes')).toBeVisible();

    const answer = (id: unknown) =>
      window.dispatchEvent(
        new CustomEvent('copilot-edit-action', { detail: { approvalId: id, action: 'accept' } }),
      );
    answer('another');
    answer(proposals[0]?.approvalId);
    expect(onSubmit.mock.calls).toEqual([[{ action: 'approve' }]]);
  });

  it('to a Word file shows all that will stand there', async () => {
    const replacement = `${'The rate is fixed for a year. '.repeat(9)}It doubles after that.`;
    const ops = [{ op: 'replace_text', find: 'The fee is open.', replacement }];
    const { screen } = await open('tool_approval', {
      toolName: 'patch_document',
      args: { artifactId: 'd', ops },
    });
    await expect.element(screen.getByText(/It doubles after that/)).toBeVisible();
  });
});

it('fills in a rich form', async () => {
  const { screen, field, button, onSubmit } = await open('rich_form', {
    title: 'Order',
    groups: [
      {
        key: 'g',
        label: 'Job',
        fields: [
          { key: 'rush', label: 'Rush', type: 'toggle', reveals: ['why'] },
          { key: 'why', label: 'Why', type: 'text', required: true },
          { key: 'load', label: 'Load', type: 'quantity', units: ['kg', 'lb'] },
          {
            key: 'van',
            label: 'Van',
            type: 'option_cards',
            requires: { field: 'rush', optionPath: 'fast' },
            options: [{ id: 'slow', label: 'Slow', data: { price: 5 } }],
          },
          {
            key: 'lines',
            label: 'Lines',
            type: 'line_items',
            minRows: 1,
            maxRows: 2,
            columns: [{ key: 'qty', label: 'Sheets', type: 'number', total: true }],
          },
        ],
      },
    ],
    derived: [{ key: 'sum', label: 'Price', expr: 'SUM(lines.qty) * van.price', format: 'currency' }],
  });
  const number = (name: string) => screen.getByRole('spinbutton', { name });
  await screen.getByRole('radio', { name: /Slow/ }).click();
  await expect.element(button('Remove line 1')).toBeDisabled();
  await number('Sheets, line 1').fill('3');
  await button('Add line').click();
  await expect.element(button('Add line')).toBeDisabled();
  await number('Sheets, line 2').fill('1.5');
  await expect.element(screen.getByText('$22.50')).toBeVisible();
  await number('Load').fill('7');

  await screen.getByRole('switch', { name: 'Rush' }).click();
  await expect.element(screen.getByText('Unavailable for the selected rush requirement.')).toBeVisible();
  await button('Submit').click();
  await expect.element(screen.getByRole('alert').getByText('Why is required')).toBeVisible();
  expect(onSubmit).not.toHaveBeenCalled();
  await field('Why *').fill('Opening on Friday');
  await button('Submit').click();
  expect(onSubmit.mock.calls).toEqual([
    [
      {
        rush: true,
        why: 'Opening on Friday',
        load: { value: 7, unit: 'kg' },
        van: '',
        lines: [{ qty: 3 }, { qty: 1.5 }],
      },
    ],
  ]);
});

it('shows a form of its own in a dialog, and nothing else', async () => {
  const chat = { handlePanelSubmit: vi.fn<() => void>(), handlePanelCancel: vi.fn<() => void>() };
  const pendingPanel = {
    panelType: 'form',
    inputId: '1',
    props: { title: 'To-do', fields: [] },
    localPresentation: 'modal' as const,
  };
  const gate = await renderInWindow(<LocalFormModalHost chat={{ ...chat, pendingPanel }} />);
  expect(gate.screen.getByRole('dialog').elements()).toEqual([]);
  const own = await renderInWindow(
    <LocalFormModalHost chat={{ ...chat, pendingPanel: { ...pendingPanel, local: true } }} />,
  );
  await expect.element(own.screen.getByRole('dialog', { name: 'To-do' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  expect(chat.handlePanelCancel).toHaveBeenCalledOnce();
});

describe('uploaded Word files', () => {
  const pending = ['a', 'b', 'c'].map((name) => ({ tempPath: `/tmp/${name}`, name: `${name}.docx` }));

  async function decide(confirm: (input: unknown) => unknown) {
    const onAllResolved = vi.fn<(kept: object[]) => void>();
    const { screen, main } = await renderInWindow(
      <DocxModeModal pending={pending} onAllResolved={onAllResolved} onClose={vi.fn()} />,
      {
        answers: {
          'artifacts.confirmDocxUpload': confirm,
          'artifacts.cancelDocxUpload': () => {
            throw new Error('gone');
          },
        },
      },
    );
    const press = (name: string) => screen.getByRole('button', { name }).click();
    return { screen, main, press, onAllResolved };
  }

  it('are kept or skipped one after the other', async () => {
    const { screen, main, press, onAllResolved } = await decide((input) => ({
      id: (input as { tempPath: string }).tempPath,
      name: 'Kept',
    }));
    await screen.getByRole('radio', { name: /Keep as Word document/ }).click();
    await press('Keep file');
    await expect.element(screen.getByText('b.docx')).toBeVisible();
    await press('Skip this file');
    await expect.element(screen.getByText('c.docx')).toBeVisible();
    await press('Keep file');
    await vi.waitFor(() =>
      expect(onAllResolved.mock.calls).toEqual([
        [
          [
            { id: '/tmp/a', name: 'Kept' },
            { id: '/tmp/c', name: 'Kept' },
          ],
        ],
      ]),
    );
    expect(main.calls.map(({ input }) => input)).toEqual([
      { tempPath: '/tmp/a', mode: 'file' },
      { tempPath: '/tmp/b' },
      { tempPath: '/tmp/c', mode: 'file' },
    ]);
  });

  it('ask again when a choice for all of them does not work for one', async () => {
    const { screen, press, onAllResolved } = await decide((input) => {
      const { tempPath } = input as { tempPath: string };
      if (tempPath === '/tmp/b') throw new Error('No text could be extracted');
      return { id: tempPath, name: 'Kept' };
    });
    await screen.getByRole('checkbox', { name: 'Also for the 2 other files' }).click();
    await press('Keep 3 files');
    await expect.element(screen.getByText('No text could be extracted')).toBeVisible();
    await expect.element(screen.getByText('b.docx')).toBeVisible();
    await expect.element(screen.getByRole('checkbox', { name: 'Also for the other file' })).not.toBeChecked();
    expect(onAllResolved).not.toHaveBeenCalled();
  });
});
