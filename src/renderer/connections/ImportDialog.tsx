/*
 * Imports connections by one of two mutations, one for the text in the field and one for the
 * settings of Claude Desktop. A chosen file is only read into the field, so it goes the same way
 * as pasted text and can be looked over first. Both mutations get their handlers from `outcome`:
 * an import that found nothing keeps the dialog open with a message, and one that found something
 * refreshes the list, shows a toast and closes.
 */
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { counted } from './queries.ts';

/** Brings in the connections of another program, or of another Tavrin, from the text of their settings. */
export function ImportDialog({ onClose }: { onClose: () => void }) {
  const utils = api.useUtils();
  const [json, setJson] = useState('');
  // An import that found nothing is a success to its mutation, so its message needs a state of its
  // own. It hides the mutations' errors in the field, which is why a new attempt clears it first.
  const [nothing, setNothing] = useState<string>();
  const file = useRef<HTMLInputElement>(null);

  const outcome = (where: string) => ({
    onMutate: () => setNothing(undefined),
    async onSuccess({ imported, count }: { imported: string[]; count: number }) {
      // Leaves before the list and the dialog are touched, so the text stays there to be
      // corrected.
      if (count === 0) return setNothing(`There are no connections in ${where}.`);
      // Awaited, so the list has been fetched again before the dialog closes. The mutation counts
      // as pending until then, and the buttons stay disabled.
      await utils.connections.list.invalidate();
      toast.success(`Imported ${counted(count, 'connection')}`, {
        description: `${imported.join(', ')}. Press Connect on each that you want to use.`,
      });
      onClose();
    },
  });
  const fromText = api.connections.importConfig.useMutation(outcome('this text'));
  const fromClaude = api.connections.importFromClaudeDesktop.useMutation(outcome('Claude Desktop'));
  // Either import disables all three buttons, so two cannot run at once.
  const isPending = fromText.isPending || fromClaude.isPending;

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Import connections"
      description="From the settings that other AI programs keep their MCP servers in, or from a configuration that was copied in Tavrin. Nothing is started before you connect it."
      actions={
        <>
          <Button
            variant="accent"
            disabled={json.trim() === '' || isPending}
            pending={fromText.isPending}
            onClick={() => fromText.mutate({ json })}
          >
            Import
          </Button>
          <Button disabled={isPending} onClick={() => file.current?.click()}>
            Choose a file…
          </Button>
          <Button disabled={isPending} pending={fromClaude.isPending} onClick={() => fromClaude.mutate()}>
            Import from Claude Desktop
          </Button>
        </>
      }
    >
      <Field label="Configuration" error={nothing ?? fromText.error?.message ?? fromClaude.error?.message}>
        <TextArea
          rows={8}
          spellCheck={false}
          className="font-mono text-small"
          placeholder={'{ "mcpServers": { … } }'}
          value={json}
          onChange={(event) => setJson(event.target.value)}
        />
      </Field>
      <input
        ref={file}
        type="file"
        hidden
        accept=".json,application/json"
        aria-label="Configuration file"
        onChange={({ target }) => {
          // Without a file nothing changes; otherwise its content replaces what was typed.
          void target.files?.[0]?.text().then(setJson);
          // A browser reports no change when the same file is picked again. Clearing the value
          // lets an edited file be chosen a second time; the reading above already has its file.
          target.value = '';
        }}
      />
    </Dialog>
  );
}
