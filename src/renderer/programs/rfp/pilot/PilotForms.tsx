/** The pilot's settings. Each form saves its own fields, with the others as they stand. */
import type { ChangeEvent, ReactNode } from 'react';
import { AccountChoice, useAccountChoice } from '#renderer/rooms/details/AddRoomServiceDialog.tsx';
import { Note } from '#renderer/rooms/details/paneParts.tsx';
import { useUnsentEdits } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { DEFAULT_COORDINATOR_NAME, DEFAULT_COORDINATOR_TITLE, type PilotConfig } from '#shared/rfp/index.ts';

/**
 * The position is the saved value: Sunday is 0 and Saturday 6. Another order would change the
 * meaning of every summaryDay already saved.
 */
export const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
const DAYS = WEEKDAYS.map((label, day) => ({ value: String(day), label }));
/**
 * The date only carries the hour. Hour 13 has the value "13" and a label in the reader's own
 * locale, such as "1:00 PM".
 */
const HOURS = Array.from({ length: 24 }, (_, hour) => ({
  value: String(hour),
  label: new Date(2000, 0, 1, hour).toLocaleTimeString(undefined, { timeStyle: 'short' }),
}));
const CADENCES = optionsOf({ weekly: 'Once a week', daily: 'Every day' });

interface FormProps<Name extends keyof PilotConfig> {
  saved: Pick<PilotConfig, Name>;
  saving: boolean;
  /**
   * Resolves to whether the save succeeded; the form keeps its edits when it did not.
   */
  onSave: (changes: Partial<Pick<PilotConfig, Name>>) => Promise<boolean>;
}

/** Only what the owner has changed is held here, so the rest follows what is saved. */
function useSettingsForm<Name extends keyof PilotConfig>(
  form: string,
  { saved, saving, onSave }: FormProps<Name>,
) {
  // The form's name is part of the key, so each form needs its own, or two would share their
  // unsent edits.
  const [edits, setEdits] = useUnsentEdits<Pick<PilotConfig, Name>>(`bid-pilot:${form}`);
  // Edits lie over the saved values. A field that nobody touched therefore shows a new saved value
  // as soon as it arrives.
  const values = { ...saved, ...edits };
  /** What was typed while it was being saved stays. */
  const forgetSaved = () =>
    setEdits(
      (now) =>
        Object.fromEntries(
          Object.entries(now).filter(([name, value]) => edits[name as Name] !== value),
        ) as typeof now,
    );
  // For fields whose value is not plain text; the type of the value follows from the field's name.
  const set = <Key extends Name>(name: Key, value: PilotConfig[Key]) => setEdits({ ...edits, [name]: value });
  return {
    values,
    set,
    // Props for a text input. What it writes back is always a string, so a numeric setting must go
    // through set instead.
    text: (name: Name) => ({
      value: String(values[name]),
      onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
        setEdits({ ...edits, [name]: target.value }),
    }),
    form: {
      disabled: saving || (Object.keys(edits) as Name[]).every((name) => edits[name] === saved[name]),
      // Sends only the edits, and a failed save leaves them in place. After a success, a field is
      // forgotten only if it still holds what was sent: if "Ann" was sent and "Anna" typed
      // meanwhile, "Anna" stays as an edit. The form is disabled during a save, when nothing was
      // edited, and when every edit has been typed back to its saved value.
      onSubmit: () => void onSave(edits).then((isSaved) => isSaved && forgetSaved()),
    },
  };
}

interface SaveFormProps {
  disabled: boolean;
  onSubmit: () => void;
  children: ReactNode;
}

const SaveForm = ({ disabled, onSubmit, children }: SaveFormProps) => (
  <form
    className="@container space-y-3"
    onSubmit={(event) => {
      // Without this the browser would submit the form itself and reload the page.
      event.preventDefault();
      onSubmit();
    }}
  >
    {children}
    <Button type="submit" size="sm" variant="accent" disabled={disabled}>
      Save
    </Button>
  </form>
);

/**
 * The chosen account is kept by its own hook and not among the form's edits, so it has to be
 * joined to the form twice: once when saving and once when deciding whether Save is enabled.
 */
export function AccountForm(props: FormProps<'connectionId' | 'sender' | 'recipient'>) {
  const { saved, saving, onSave } = props;
  const choice = useAccountChoice('google-workspace', saved.connectionId);
  const connectionId = choice.account?.id;
  const { text, form } = useSettingsForm('account', {
    ...props,
    // Added to every save, also when only an address was changed.
    onSave: (changes) => onSave({ ...changes, connectionId }),
  });
  // Another account is a change in itself, so Save is then enabled without any edited field and
  // waits only for a running save. With the same account the form's own rule holds. With no
  // account at all Save stays disabled.
  const isSameAccount = connectionId === saved.connectionId;
  return (
    <SaveForm {...form} disabled={!connectionId || (isSameAccount ? form.disabled : saving)}>
      <AccountChoice name="Google Workspace" choice={choice} />
      <Field label="Send from" hint="The Gmail account’s address, or one of its “Send mail as” addresses.">
        <Input type="email" required {...text('sender')} />
      </Field>
      <Field
        label="Send to"
        hint="Another address, which you read. It confirms itself before any bid is sent to it."
      >
        <Input type="email" required {...text('recipient')} />
      </Field>
    </SaveForm>
  );
}

export function PersonaForm(props: FormProps<'coordinatorName' | 'coordinatorTitle' | 'recipientName'>) {
  const { values, text, form } = useSettingsForm('persona', props);
  // Blank names fall back to the defaults in the preview sentence only; the edits keep what was
  // typed.
  const name = values.coordinatorName.trim() || DEFAULT_COORDINATOR_NAME;
  const title = values.coordinatorTitle.trim() || DEFAULT_COORDINATOR_TITLE;
  // When blank, it drops the whole "and greet" part from the sentence.
  const greeted = values.recipientName.trim();
  return (
    <SaveForm {...form}>
      <Note>
        Emails come from “{name}, {title}”{greeted && ` and greet ${greeted}`}. Saving keeps the pilot
        running.
      </Note>
      <div className="grid gap-3 @3xl:grid-cols-3">
        <Field label="Coordinator name">
          <Input required maxLength={40} {...text('coordinatorName')} />
        </Field>
        <Field label="Coordinator title">
          <Input required maxLength={60} {...text('coordinatorTitle')} />
        </Field>
        <Field label="Recipient's first name">
          <Input
            maxLength={40}
            placeholder="Leave blank to greet without a name"
            {...text('recipientName')}
          />
        </Field>
      </div>
    </SaveForm>
  );
}

export function DigestForm(
  props: FormProps<'digestCadence' | 'summaryDay' | 'dailyHour' | 'timezone' | 'minimumFit'>,
) {
  // A Select deals in strings, so hour and day are turned back into numbers before they are set.
  // The weekday shows as soon as "weekly" is chosen, before any save. Going back to "daily" hides
  // it, but an edit already made to it is still sent. The lowest fit is left to the input itself,
  // since an emptied number field gives NaN, which could not be shown as its value; "required"
  // holds back the submit meanwhile.
  const { values, set, text, form } = useSettingsForm('digest', props);
  return (
    <SaveForm {...form}>
      <div className="grid gap-3 @xs:grid-cols-2">
        <Field label="Search daily at">
          <Select
            options={HOURS}
            value={String(values.dailyHour)}
            onValueChange={(hour) => set('dailyHour', Number(hour))}
          />
        </Field>
        <Field label="Time zone">
          <Input required {...text('timezone')} />
        </Field>
        <Field label="Send a summary">
          <Select
            options={CADENCES}
            value={values.digestCadence}
            onValueChange={(cadence) => set('digestCadence', cadence)}
          />
        </Field>
        {values.digestCadence === 'weekly' && (
          <Field label="On">
            <Select
              options={DAYS}
              value={String(values.summaryDay)}
              onValueChange={(day) => set('summaryDay', Number(day))}
            />
          </Field>
        )}
        <Field label="Lowest fit worth an email" hint="From 0 to 100.">
          <Input
            type="number"
            required
            min={0}
            max={100}
            defaultValue={values.minimumFit}
            onChange={({ target }) => set('minimumFit', target.valueAsNumber)}
          />
        </Field>
      </div>
    </SaveForm>
  );
}

export function MaterialForm(props: FormProps<'companyMaterial' | 'template'>) {
  // Both fields are plain text, so the shared text props are enough, and an empty one may be
  // saved.
  const { text, form } = useSettingsForm('material', props);
  return (
    <SaveForm {...form}>
      <Field label="About your company" hint="Proposals asked for by email may state what stands here.">
        <TextArea {...text('companyMaterial')} />
      </Field>
      <Field label="Proposal template" hint="The headings that a proposal should have.">
        <TextArea {...text('template')} />
      </Field>
    </SaveForm>
  );
}
