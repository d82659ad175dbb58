/*
 * Turns a short description into a background document, a guideline or a skill by way of a
 * streamed model draft. Clicking the button starts the stream for the chosen kind, its events move
 * the phase text on the button, and the event with the finished draft hands it to the shared
 * adding object. The stream's end or failure clears the phase, which makes the button usable again
 * once the addition is no longer pending.
 */
import { useEffect, useRef, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { RadioGroup } from '#renderer/ui/RadioGroup.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { KNOWLEDGE_FOLDERS, type ContextFileProfile } from '#shared/knowledge/knowledgeDocs.ts';
import type { SkillCreate } from '#shared/schemas/skill.ts';
import type { Adding, AddingHost } from './useAdding.ts';

/**
 * The props handed to each tab of the dialog; a tab takes the ones it needs and may ignore the
 * rest.
 */
export interface ModeProps {
  adding: Adding;
  /** Where new documents go. */
  folder: string;
  host: AddingHost;
}

/**
 * Kept as const so that the values form the type of kind. Each value needs a function of the same
 * name in streams, which is looked up by it.
 */
const KINDS = [
  { value: 'context', label: 'Background', description: 'Something Tavrin should know about your business.' },
  { value: 'guideline', label: 'Guideline', description: 'A rule that agents follow.' },
  { value: 'skill', label: 'Skill', description: 'How to do a kind of task.' },
] as const;

/**
 * The minimum is tested on the trimmed text and the maximum on the raw text. Three letters with
 * two spaces on either side are 7 characters typed but count as 3, so the button stays disabled.
 */
const INTENT_LENGTH = { min: 5, max: 2000 };

/** A model writes the first draft from a sentence of the owner's. */
export function DraftMode({ adding, folder }: ModeProps) {
  const workspaceId = useActiveProjectId();
  const { client } = api.useUtils();
  const [kind, setKind] = useState<(typeof KINDS)[number]['value']>('context');
  const [intent, setIntent, forgetSent] = useUnsentText('knowledge draft');
  const [phase, setPhase] = useState<string | null>(null);
  const [error, setError] = useState('');
  const stream = useRef<{ unsubscribe: () => void }>(undefined);
  // The cleanup runs at unmount and ends a running stream. Changing tabs doesn't unmount this one,
  // so a draft goes on while the user looks at another.
  useEffect(() => () => stream.current?.unsubscribe(), []);

  // Handlers of a running stream keep the values of the render in which it was started, so this
  // names the text that was sent even if the field has been edited since.
  const forgetIntent = () => forgetSent(intent);
  const input = { workspaceId, intent: intent.trim() };
  // Both endings must set the phase to null, because the button counts as pending for as long as
  // there is one.
  const ending = {
    onComplete: () => setPhase(null),
    onError: ({ message }: { message: string }) => {
      setPhase(null);
      setError(message);
    },
  };

  const streams = {
    context() {
      // The profile and the content come in separate events, so the profile waits here. Being
      // local to the call, it can't carry over from an earlier draft.
      let profile: ContextFileProfile | undefined;
      return client.knowledgeDocs.generateContextStream.subscribe(input, {
        ...ending,
        onData(event) {
          if (event.phase === 'generating-profile') setPhase('Drafting metadata…');
          if (event.phase === 'profile-ready') profile = event.profile;
          if (event.phase === 'generating-content') setPhase('Drafting content…');
          if (event.phase !== 'content-ready' || !profile) return;
          const { filename: title, activationMode, domain } = profile;
          const { content } = event;
          // Spreading a falsy domain adds no key, so the field is left out and not sent empty.
          adding.addDoc({ title, content, folder, activationMode, ...(domain && { domain }) }, forgetIntent);
        },
      });
    },
    guideline: () =>
      client.knowledgeDocs.generateGuidelineStream.subscribe(input, {
        ...ending,
        onData(event) {
          // Anything before the finished draft shows the same text, as name, rule and mode arrive
          // together in one event.
          if (event.phase !== 'ready') return setPhase('Drafting guideline…');
          const { name: title, rule: content, activationMode } = event.draft;
          // Guidelines go to their own folder, not to the one the dialog was opened for.
          const { guidelines } = KNOWLEDGE_FOLDERS;
          adding.addDoc(
            { title, content, folder: guidelines, activationMode, active: true, appliesTo: [] },
            forgetIntent,
          );
        },
      }),
    skill() {
      let profile: Pick<SkillCreate, 'name' | 'description' | 'category' | 'activationMode'> | undefined;
      return client.skills.generateStream.subscribe(input, {
        ...ending,
        onData(event) {
          if (event.phase === 'generating-profile') setPhase('Drafting skill profile…');
          if (event.phase === 'profile-ready') profile = event.profile;
          if (event.phase === 'generating-instructions') setPhase('Drafting instructions…');
          if (event.phase !== 'instructions-ready' || !profile) return;
          const { instructions } = event;
          // Skills are added without a folder, unlike the two kinds above.
          adding.addSkill({ ...profile, instructions, active: true, status: 'active' }, forgetIntent);
        },
      });
    },
  };

  const draft = () => {
    setError('');
    setPhase('Drafting…');
    stream.current = streams[kind]();
  };

  return (
    <div className="grid gap-3">
      <RadioGroup label="What to draft" options={KINDS} value={kind} onValueChange={setKind} />
      <Field label="What should it say?" error={error}>
        <TextArea
          rows={2}
          maxLength={INTENT_LENGTH.max}
          value={intent}
          onChange={(event) => setIntent(event.target.value)}
        />
      </Field>
      <Button
        variant="accent"
        className="w-fit"
        disabled={input.intent.length < INTENT_LENGTH.min}
        pending={phase !== null || adding.isPending}
        onClick={draft}
      >
        {phase ?? 'Draft it'}
      </Button>
    </div>
  );
}
