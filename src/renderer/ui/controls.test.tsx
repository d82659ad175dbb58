import { Check, Mail, Search, Settings, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { AgentAvatar } from './AgentAvatar.tsx';
import { Button } from './Button.tsx';
import { Checkbox } from './Checkbox.tsx';
import { Chip } from './Chip.tsx';
import { ConfirmDialog } from './ConfirmDialog.tsx';
import { CopyButton } from './CopyButton.tsx';
import { Dialog } from './Dialog.tsx';
import { EmptyState } from './EmptyState.tsx';
import { ErrorState } from './ErrorState.tsx';
import { Field } from './Field.tsx';
import { Flag } from './Flag.tsx';
import { IconButton } from './IconButton.tsx';
import { Input } from './Input.tsx';
import { Kbd } from './Kbd.tsx';
import { LoadingRows } from './LoadingRows.tsx';
import { Menu, MenuChoice, MenuItem, MenuLabel, MenuSeparator } from './Menu.tsx';
import { Money } from './Money.tsx';
import { Pill } from './Pill.tsx';
import { Popover } from './Popover.tsx';
import { RadioGroup } from './RadioGroup.tsx';
import { RelativeTime } from './RelativeTime.tsx';
import { RoomTile } from './RoomTile.tsx';
import { Select } from './Select.tsx';
import { Entry, Sheet } from './Sheet.tsx';
import { Spinner } from './Spinner.tsx';
import { Switch } from './Switch.tsx';
import { TabPanel, Tabs } from './Tabs.tsx';
import { TextArea } from './TextArea.tsx';

const nothing = () => {};
const sizes = [
  { value: 'small', label: 'Small' },
  { value: 'large', label: 'Large' },
] as const;

function EveryControl() {
  return (
    <main>
      {(['go', 'accent', 'outline', 'quiet', 'danger'] as const).map((variant) => (
        <Button key={variant} variant={variant}>
          Do it
        </Button>
      ))}
      <IconButton icon={Search} label="Search" />
      <CopyButton text="a" label="Copy code" />
      <Chip on count={3}>
        Money
      </Chip>
      <Chip on={false} count={3}>
        Tenders
      </Chip>
      <Sheet>
        <Entry flag="Approval" time={<RelativeTime iso="2026-01-01T00:00:00Z" />}>
          <Field label="Name" hint="As customers see it">
            <Input />
          </Field>
          <Field label="Budget" error="Enter a number.">
            <Input defaultValue="lots" />
          </Field>
          <Field label="Notes">
            <TextArea />
          </Field>
          <Field label="Size">
            <Select options={sizes} value={null} onValueChange={nothing} />
          </Field>
          <Select aria-label="Width" options={sizes} value="small" onValueChange={nothing} />
          <Checkbox label="Weekdays" checked onCheckedChange={nothing} />
          <Checkbox label="All" labelHidden checked="mixed" onCheckedChange={nothing} />
          <Switch label="Tell me" checked onCheckedChange={nothing} />
          <RadioGroup label="Plan" options={sizes} value="small" onValueChange={nothing} />
        </Entry>
        <Entry kind="Mail" time="1h ago">
          {(['neutral', 'needs', 'running', 'done', 'failed'] as const).map((tone) => (
            <Pill key={tone} tone={tone}>
              <Check />
              {tone}
            </Pill>
          ))}
          <Money amount={1284.6} />
          <Kbd keys="⌘K" />
          <Flag text={1} label="1 waiting on you" />
          <AgentAvatar name="Odile" />
          <RoomTile icon={Mail} color="sky" name="Suri" />
          <Spinner label="Working" />
          <Tabs label="Work" tabs={sizes} value="small" onValueChange={nothing}>
            <TabPanel value="small">Small things</TabPanel>
          </Tabs>
          <LoadingRows />
          <EmptyState icon={Mail} title="No mail" text="It will show up here." />
          <ErrorState detail="ENOENT" onRetry={nothing} />
        </Entry>
      </Sheet>
    </main>
  );
}

test.each(['light', 'dark'])('every control has a name and can be read in the %s theme', async (theme) => {
  localStorage.setItem('tavrin-theme', theme);
  const { screen } = await renderInWindow(<EveryControl />);
  expect(document.documentElement.classList.contains('dark')).toBe(theme === 'dark');
  expect(accessibilityFindings(screen.container)).toEqual([]);
});

test.each(['light', 'dark'])('floating layers can be read in the %s theme', async (theme) => {
  localStorage.setItem('tavrin-theme', theme);
  await renderInWindow(
    <Menu trigger={<Button>More</Button>}>
      <MenuLabel>Room</MenuLabel>
      <MenuItem icon={Settings} onSelect={nothing}>
        Settings
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={Trash2} destructive onSelect={nothing}>
        Remove
      </MenuItem>
    </Menu>,
  );
  await userEvent.keyboard('{Tab}{Enter}');
  await vi.waitFor(() => expect(document.querySelector('[role=menu]')).not.toBeNull());
  expect(accessibilityFindings(document.body)).toEqual([]);
});

test('a pending button keeps the focus and does nothing', async () => {
  const onClick = vi.fn<() => void>();
  const onSubmit = vi.fn<() => void>();
  const { screen } = await renderInWindow(
    <form
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    >
      <Button type="submit" pending onClick={onClick}>
        Saving…
      </Button>
    </form>,
  );
  const button = screen.getByRole('button').element() as HTMLButtonElement;
  button.focus();
  await userEvent.keyboard('{Enter}');
  button.click();
  expect(document.activeElement).toBe(button);
  expect(onClick).not.toHaveBeenCalled();
  expect(onSubmit).not.toHaveBeenCalled();
});

test('a field ties its error to the control', async () => {
  const { screen } = await renderInWindow(
    <Field label="Budget" error="Enter a number.">
      <Input defaultValue="lots" />
    </Field>,
  );
  const input = screen.getByRole('textbox', { name: 'Budget' });
  await expect.element(input).toHaveAccessibleDescription('Enter a number.');
  await expect.element(input).toBeInvalid();
});

test('choices are made by keyboard', async () => {
  const chosen: string[] = [];
  function Choices() {
    const [size, setSize] = useState<'small' | 'large'>('small');
    const choose = (from: string) => (value: 'small' | 'large') => {
      chosen.push(`${from} ${value}`);
      setSize(value);
    };
    return (
      <>
        <Select aria-label="Size" options={sizes} value={size} onValueChange={choose('select')} />
        <Menu trigger={<Button>Menu</Button>}>
          <MenuChoice label="Size" options={sizes} value={size} onValueChange={choose('menu')} />
        </Menu>
        <Tabs label="Sizes" tabs={sizes} value={size} onValueChange={choose('tab')}>
          {null}
        </Tabs>
      </>
    );
  }
  const { screen } = await renderInWindow(<Choices />);
  const focused = (name: string) => vi.waitFor(() => expect(document.activeElement).toHaveTextContent(name));

  await userEvent.keyboard('{Tab}{Enter}');
  await vi.waitFor(() => expect(document.activeElement?.role).toBe('option'));
  await userEvent.keyboard('{ArrowDown}');
  await focused('Large');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(chosen).toHaveLength(1));
  const menu = screen.getByRole('button', { name: 'Menu' }).element() as HTMLElement;
  await vi.waitFor(() => {
    menu.focus();
    expect(document.activeElement).toBe(menu);
  });
  await userEvent.keyboard('{Enter}');
  await focused('Small');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(chosen).toHaveLength(2));
  (screen.getByRole('tab', { name: 'Small' }).element() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowRight}');
  expect(chosen).toEqual(['select large', 'menu small', 'tab large']);
});

test('a dialog puts the focus on what it is for, and Escape closes it', async () => {
  const onOpenChange = vi.fn<(open: boolean) => void>();
  const { screen } = await renderInWindow(
    <Dialog open onOpenChange={onOpenChange} title="Rename room">
      <Field label="Name">
        <Input />
      </Field>
    </Dialog>,
  );
  await expect.element(screen.getByRole('textbox', { name: 'Name' })).toHaveFocus();
  expect(accessibilityFindings(document.body)).toEqual([]);
  await userEvent.keyboard('{Escape}');
  expect(onOpenChange).toHaveBeenCalledExactlyOnceWith(false);
});

test('a click beside a dialog closes it, unless that would cost what was typed', async () => {
  const onOpenChange = vi.fn();
  const { screen } = await renderInWindow(
    <Dialog open onOpenChange={onOpenChange} title="Rename room">
      <Input aria-label="Name" defaultValue="Orders" />
    </Dialog>,
  );
  const name = screen.getByRole('textbox', { name: 'Name' });
  const clickBeside = () =>
    userEvent.click(document.querySelector('[data-scrim]')!, { position: { x: 3, y: 3 } });
  await name.fill('Orders of the shop');
  await clickBeside();
  expect(onOpenChange).not.toHaveBeenCalled();
  await name.fill('');
  await clickBeside();
  expect(onOpenChange).toHaveBeenCalledWith(false);
});

test('the first Escape closes a dialog also while its Close button has the focus', async () => {
  const onOpenChange = vi.fn<(open: boolean) => void>();
  const { screen } = await renderInWindow(<Dialog open onOpenChange={onOpenChange} title="What is new" />);
  await userEvent.keyboard('{Tab}');
  await expect.element(screen.getByRole('button', { name: 'Close' })).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  expect(onOpenChange).toHaveBeenCalledExactlyOnceWith(false);
});

test('a question that destroys something starts on Cancel and waits for its answer', async () => {
  const onConfirm = vi.fn<() => void>();
  const onOpenChange = vi.fn<(open: boolean) => void>();
  const { screen } = await renderInWindow(
    <ConfirmDialog
      open
      onOpenChange={onOpenChange}
      title="Remove this room?"
      description="Its documents stay."
      confirmLabel="Remove room"
      variant="danger"
      onConfirm={onConfirm}
    />,
  );
  await expect.element(screen.getByRole('button', { name: 'Cancel' })).toHaveFocus();
  await screen.getByRole('button', { name: 'Remove room' }).click();
  expect(onConfirm).toHaveBeenCalledOnce();
  expect(onOpenChange).not.toHaveBeenCalled();
});

test('a question that needs an address first can be typed into at once', async () => {
  const { screen } = await renderInWindow(
    <ConfirmDialog
      open
      onOpenChange={nothing}
      title="Email this?"
      description="You read it first."
      confirmLabel="Prepare email"
      onConfirm={nothing}
    >
      <Input aria-label="To" />
    </ConfirmDialog>,
  );
  await expect.element(screen.getByRole('textbox', { name: 'To' })).toHaveFocus();
});

test('a popover opens from its button and is named', async () => {
  const { screen } = await renderInWindow(
    <Popover label="Colleagues" trigger={<Button>Message</Button>}>
      Odile
    </Popover>,
  );
  await screen.getByRole('button', { name: 'Message' }).click();
  await expect.element(screen.getByRole('dialog', { name: 'Colleagues' })).toHaveTextContent('Odile');
});

test('a toast covers no menu that is open', async () => {
  const { screen } = await renderInWindow(
    <div className="fixed top-0 left-1/2 -translate-x-1/2">
      <Menu side="bottom" trigger={<Button>Export</Button>}>
        {['Text', 'Web page', 'PDF', 'Word', 'Print'].map((name) => (
          <MenuItem key={name} onSelect={nothing}>
            {name}
          </MenuItem>
        ))}
      </Menu>
    </div>,
  );
  await screen.getByRole('button', { name: 'Export' }).click();
  const menu = screen.getByRole('menu').element();
  toast.error('The document could not be saved. It is still here. Try again in a minute, or export it.');
  const text = screen.getByText(/could not be saved/);
  await expect.element(text).toBeInTheDocument();
  await vi.waitFor(() => {
    const { left, right, top, bottom } = text
      .element()
      .closest('[data-sonner-toast]')!
      .getBoundingClientRect();
    const there = document.elementsFromPoint((left + right) / 2, (top + bottom) / 2);
    expect(there).toContain(text.element().closest('[data-sonner-toast]'));
    expect(menu.contains(there[0] ?? null)).toBe(true);
  });
});

test('a confirmation does not stand in the way of a button', async () => {
  const press = vi.fn();
  const { screen } = await renderInWindow(
    <div className="fixed top-2 left-1/2 -translate-x-1/2">
      <Button onClick={press}>Run now</Button>
    </div>,
  );
  toast.success('Saved your changes');
  await expect.element(screen.getByText('Saved your changes')).toBeVisible();
  await screen.getByRole('button', { name: 'Run now' }).click();
  expect(press).toHaveBeenCalledOnce();
});

test('whoever closes a toast goes on writing', async () => {
  const leave = vi.fn();
  const { screen } = await renderInWindow(<Input aria-label="Subject" autoFocus onBlur={leave} />);
  toast.warning('Picture left out', { duration: Infinity, closeButton: true });
  await screen.getByRole('button', { name: 'Close toast' }).click();
  await expect.element(screen.getByText('Picture left out')).not.toBeInTheDocument();
  expect(leave).not.toHaveBeenCalled();
});
