/*
 * Lets the owner edit a room's goal and guardrails and add standing rules. AboutPane loads the
 * charter and passes the stored texts to CharterFields, which lays unsaved edits over them and
 * saves on blur, on unmount or when a suggested wording is accepted. Both texts travel in each
 * save, and an edit is dropped once the text that was sent is stored. StandingRules works
 * separately: it appends rules through its own form and links to their document for changes.
 */
import { Sparkles } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { CHARTER_GOAL_MAX, CHARTER_GUARDRAILS_MAX, STANDING_RULE_MAX } from '#shared/rooms/index.ts';
import { useRoom } from '../screen/roomContext.ts';
import { useRefreshRoom } from '../setup/useRefreshRoom.ts';
import {
  FRESH,
  OpenLink,
  PaneLoading,
  Problem,
  Row,
  Rows,
  SaveStatus,
  Section,
  type SaveState,
} from './paneParts.tsx';
import { knowledgeAddress } from './RoomDocs.tsx';
import { BackgroundHold } from './schedule/RoomBackgroundSettings.tsx';

interface Texts {
  goalText: string;
  guardrailsText: string;
}
type TextName = keyof Texts;

export function AboutPane() {
  const { key } = useRoom();
  const { data: charter, error } = api.programs.getCharter.useQuery(key, FRESH);
  const background = api.programs.roomBackground.useQuery(key, FRESH).data;
  // Undefined means the charter has not arrived, and only then does an error take over the pane. A
  // null charter is a valid answer and gives two empty fields.
  if (charter === undefined) return error ? <Problem of={error} /> : <PaneLoading />;
  return (
    <>
      <CharterFields
        stored={{ goalText: charter?.goalText ?? '', guardrailsText: charter?.guardrailsText ?? '' }}
      />
      {background?.scopeChanged && <BackgroundHold view={background} />}
      <StandingRules />
    </>
  );
}

/** A field is saved when the owner leaves it, also by closing the dialog. A model's wording waits for their word. */
function CharterFields({ stored }: { stored: Texts }) {
  const { key } = useRoom();
  const refresh = useRefreshRoom();
  // Holds only the fields typed in since their last successful save. A field without an entry
  // follows the stored text, so a refresh can still change it on screen.
  const [edits, setEdits] = useState<Partial<Texts>>({});
  const [suggestion, setSuggestion] = useState<string>();
  const [status, setStatus] = useState<{ field: TextName; state: SaveState }>();
  // Tells a save that ends after the pane has gone that its inline status can no longer be seen,
  // so a failure has to go to a toast.
  const isShown = useRef(false);
  // The field that has the cursor, kept in a ref because the unmount cleanup must read its current
  // value.
  const focused = useRef<TextName>(undefined);
  const upsert = api.programs.upsertCharter.useMutation({ onSuccess: refresh });
  const improve = api.programs.improveGuardrails.useMutation({
    onSuccess({ improved }) {
      setSuggestion(improved);
      setStatus(undefined);
    },
  });
  const texts = { ...stored, ...edits };

  // The sent texts are a parameter because a caller may hold a newer text than this render does.
  // The default is what the fields show now.
  async function save(field: TextName, sent = texts) {
    const isUnchanged = Object.entries(stored).every(([name, text]) => sent[name as TextName] === text);
    // While a save is under way, what is stored is about to change.
    if (isUnchanged && !upsert.isPending) return;
    setStatus({ field, state: 'saving' });
    try {
      await upsert.mutateAsync({ ...key, ...sent });
      // Removes just those edits that still equal what was sent. If 'abc' was sent and the owner
      // has typed 'abcd' meanwhile, 'abcd' stays as an edit and waits for the next save. Clearing
      // all edits here would lose those keystrokes.
      setEdits((now) =>
        Object.fromEntries(Object.entries(now).filter(([name, text]) => sent[name as TextName] !== text)),
      );
      setStatus({ field, state: 'saved' });
    } catch (error) {
      setStatus({ field, state: 'error' });
      if (!isShown.current && error instanceof Error) toastError(error);
    }
  }
  // The unmount cleanup below is created once and would otherwise keep the save of the first
  // render, with the texts of that moment. This ref is renewed after each render, so the cleanup
  // sends what was last typed.
  const latestSave = useRef(save);
  useEffect(() => void (latestSave.current = save));
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
      // Saves the field that still has the cursor when the pane goes away. Nothing is sent if its
      // text equals the stored one, as save returns early then.
      if (focused.current) void latestSave.current(focused.current);
    };
  }, []);

  function acceptSuggestion(guardrailsText: string) {
    setSuggestion(undefined);
    setEdits({ ...edits, guardrailsText });
    // The new text is passed in explicitly: setEdits takes effect with the next render, so the
    // texts seen by save here would still hold the old guardrails.
    void save('guardrailsText', { ...texts, guardrailsText });
  }
  const fieldOf = (field: TextName) => ({
    value: texts[field],
    onChange: ({ target }: { target: { value: string } }) => setEdits({ ...edits, [field]: target.value }),
    onFocus: () => void (focused.current = field),
    // Clearing the ref first keeps the unmount cleanup from saving this field again. A field that
    // was only visited has no entry in edits and causes no save.
    onBlur() {
      focused.current = undefined;
      if (field in edits) void save(field);
    },
  });
  const statusOf = (field: TextName) => (
    <SaveStatus
      state={status?.field === field ? status.state : 'idle'}
      error={upsert.error?.message}
      onRetry={() => void save(field)}
    />
  );

  return (
    <div className="space-y-1">
      <Field label="Goal" hint="What this room is for. Its crew reads this before any work.">
        <TextArea maxLength={CHARTER_GOAL_MAX} {...fieldOf('goalText')} />
      </Field>
      <div className="min-h-4">{statusOf('goalText')}</div>
      <Field
        label="Guardrails"
        hint={
          suggestion === undefined
            ? 'What it must never do, and what it must ask you first.'
            : 'Suggested wording. It is not saved yet.'
        }
      >
        <TextArea
          rows={4}
          maxLength={CHARTER_GUARDRAILS_MAX}
          readOnly={improve.isPending}
          {...fieldOf('guardrailsText')}
          {...(suggestion !== undefined && {
            value: suggestion,
            // These props come after those of fieldOf and so override its value and onChange.
            // Typing then changes the suggestion and leaves the owner's own edits alone, which is
            // why Discard can bring the earlier wording back.
            onChange: ({ target }) => setSuggestion(target.value),
          })}
        />
      </Field>
      <div className="flex items-center gap-2 pt-1">
        {suggestion === undefined ? (
          <Button
            size="sm"
            pending={improve.isPending}
            onClick={() => improve.mutate({ ...key, draft: texts.guardrailsText })}
          >
            {!improve.isPending && <Sparkles />}
            {texts.guardrailsText.trim() ? 'Improve wording' : 'Suggest guardrails'}
          </Button>
        ) : (
          <>
            <Button size="sm" variant="accent" onClick={() => acceptSuggestion(suggestion)}>
              Save guardrails
            </Button>
            <Button size="sm" variant="quiet" onClick={() => setSuggestion(undefined)}>
              Discard
            </Button>
          </>
        )}
        {statusOf('guardrailsText')}
      </div>
      <Problem of={improve.error} />
    </div>
  );
}

function StandingRules() {
  const { key } = useRoom();
  const refresh = useRefreshRoom();
  const extras = api.programs.roomExtras.useQuery(key, FRESH).data;
  // The draft is kept under a key with the program id, so each room has its own unsent rule.
  const [text, setText, forgetSent] = useUnsentText(`standing rule:${key.programId}`);
  const add = api.programs.addStandingRule.useMutation({
    onSuccess(_added, { text: sent }) {
      // Gets the text that was sent, not the text now in the input, since the owner may have typed
      // on while the rule was being added.
      forgetSent(sent);
      return refresh();
    },
  });
  return (
    <Section
      title="Standing rules"
      hint="As they were added. The crew follows their document, where you can change them."
      action={
        extras?.guidelineDocId && (
          <OpenLink to={knowledgeAddress(extras.guidelineDocId)} label="Edit" of="standing rules" />
        )
      }
    >
      <Rows>
        {extras?.standingRules.map((rule) => (
          <Row key={rule.id} title={<span className="font-normal">{rule.text}</span>} />
        ))}
      </Rows>
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          // Pressing Enter submits the form without a click on the button, so blank text and a
          // second submit during a running one are stopped here too.
          if (text.trim() && !add.isPending) add.mutate({ ...key, text });
        }}
      >
        <Input
          aria-label="New standing rule"
          placeholder="For example: never promise a delivery date"
          maxLength={STANDING_RULE_MAX}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        <Button type="submit" disabled={!text.trim()} pending={add.isPending}>
          Add rule
        </Button>
      </form>
      <Problem of={add.error} />
    </Section>
  );
}
