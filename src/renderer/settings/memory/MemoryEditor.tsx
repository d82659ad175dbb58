import { useState, type ComponentProps } from 'react';
import { useCommittedText } from '#renderer/ui/useCommittedText.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { SettingFeedback } from '#renderer/ui/SettingFeedback.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';

interface MemoryEditorProps {
  title: string;
  origin: string;
  text: string;
  readOnly?: boolean;
  saving: ComponentProps<typeof SettingFeedback>['mutation'];
  onSave: (text: string) => void;
  onDelete: () => void;
}

/** Saves when the owner leaves the text, so that choosing another memory loses nothing. */
export function MemoryEditor({ title, origin, text, readOnly, saving, onSave, onDelete }: MemoryEditorProps) {
  const { field, dirty } = useCommittedText(text.trim(), onSave, { required: true });
  const [isAsking, setAsking] = useState(false);
  return (
    <section aria-label="Selected memory" className="flex h-full flex-col gap-2 p-4">
      <div className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <h2 className="line-clamp-2 text-title">{title}</h2>
          <p className="truncate text-small text-ink-3 first-letter:uppercase">{origin}</p>
        </div>
        <Button size="sm" className="text-failed-ink" onClick={() => setAsking(true)}>
          Delete
        </Button>
      </div>
      {/* Enter begins a new line here. */}
      <TextArea
        {...field}
        onKeyDown={undefined}
        aria-label="What is remembered"
        readOnly={readOnly}
        className="field-sizing-fixed max-h-none flex-1"
      />
      <SettingFeedback mutation={saving} dirty={dirty} />
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setAsking}
        title="Delete this memory?"
        description="Agents will no longer know it. This cannot be undone."
        confirmLabel="Delete"
        variant="danger"
        onConfirm={() => {
          setAsking(false);
          onDelete();
        }}
      />
    </section>
  );
}
