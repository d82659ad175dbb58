/*
 * Edits the name, avatar, answer length and writing style of a persona that the caller loads and
 * saves. The avatar and the length go to onChange as soon as they are picked, while the two texts
 * pass through useCommittedText first. New values come back through the persona prop, and one
 * mutation state gives the feedback for all four.
 */
import type { ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { SettingFeedback } from '#renderer/ui/SettingFeedback.tsx';
import { useCommittedText } from '#renderer/ui/useCommittedText.ts';
import type { AgentRecord } from '#shared/schemas/agent.ts';
import { AvatarPicker } from './AvatarPicker.tsx';

/**
 * Has no id, so the assistant's persona fits as well as an agent does; the caller knows whose
 * changes it saves.
 */
type Persona = Pick<AgentRecord, 'name' | 'avatar' | 'writingStyle' | 'outputLength'>;

interface ModeFormProps {
  persona: Persona;
  role?: string;
  /**
   * Borrowed from SettingFeedback's own prop, so the two cannot drift apart.
   */
  saving: Parameters<typeof SettingFeedback>[0]['mutation'];
  /** Saves at once. */
  onChange: (changes: Partial<Persona>) => void;
  onDone: () => void;
  /** Further settings. */
  children?: ReactNode;
}

const lengths = [
  { value: 'concise', label: 'Short' },
  { value: 'standard', label: 'Normal' },
  { value: 'detailed', label: 'Detailed' },
] as const;

/** How someone who works for the owner looks and answers. */
export function ModeForm({ persona, role, saving, onChange, onDone, children }: ModeFormProps) {
  // A name may not be blank: on leaving the field the stored one returns and nothing is sent. The
  // writing style has no such rule, since an empty one is valid.
  const name = useCommittedText(persona.name, (text) => onChange({ name: text }), { required: true });
  const style = useCommittedText(persona.writingStyle, (writingStyle) => onChange({ writingStyle }));
  return (
    <div className="grid gap-3">
      <div className="flex items-center gap-2.5">
        <AvatarPicker
          avatar={persona.avatar}
          name={persona.name}
          onSelect={(avatar) => onChange({ avatar })}
        />
        <div className="min-w-0">
          <b className="block truncate">{persona.name}</b>
          {role && <span className="block truncate text-small text-ink-2">{role}</span>}
        </div>
      </div>
      <Field label="Name">
        <Input {...name.field} />
      </Field>
      <Field label="Answers">
        <Select
          options={lengths}
          value={persona.outputLength}
          onValueChange={(outputLength) => onChange({ outputLength })}
        />
      </Field>
      <Field label="Writing style">
        <Input {...style.field} placeholder="Such as warm, without jargon" />
      </Field>
      {children}
      <div className="flex items-center justify-between gap-3">
        <SettingFeedback mutation={saving} dirty={name.dirty || style.dirty} />
        <Button size="sm" onClick={onDone}>
          Done
        </Button>
      </div>
    </div>
  );
}
