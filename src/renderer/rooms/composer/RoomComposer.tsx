/*
 * Lets the owner write to a room, with mentions, slash commands, attached files and a choice of
 * who answers. Text and mentions live in the draft store, and sending and focus come from the
 * parent, so the component itself mostly wires them together. Typing reports text and cursor to
 * the key handler, which works out the open trigger; that trigger decides which dropdown shows,
 * and a pick rewrites the draft through one shared helper. The send button, the form and the
 * keyboard all end in the same guarded send.
 */
import { AtSign, ChevronDown, CornerDownRight, Paperclip, Square, X } from 'lucide-react';
import { useId, type RefObject, type SyntheticEvent } from 'react';
import { useNavigate } from 'react-router';
import { useStore } from 'zustand';
import { MentionChip } from '#renderer/chat/composer/ChatInput.tsx';
import { MentionDropdown } from '#renderer/chat/composer/MentionDropdown.tsx';
import {
  mentionGroups,
  type Mention,
  type MentionItem,
  type MentionTrigger,
} from '#renderer/chat/composer/mentions.ts';
import { ModelPicker } from '#renderer/chat/composer/ModelPicker.tsx';
import { optionId } from '#renderer/chat/composer/PickList.tsx';
import { SlashCommandDropdown, type SlashItem } from '#renderer/chat/composer/SlashCommandDropdown.tsx';
import { useComposerKeys } from '#renderer/chat/composer/useComposerKeys.ts';
import { MissingKeyNotice } from '#renderer/chat/keys/MissingKeyNotice.tsx';
import { DocxModeModal } from '#renderer/chat/panels/documents/DocxModeModal.tsx';
import { useMentionCandidates } from '#renderer/chat/session/useMentionCandidates.ts';
import { useModelAccess } from '#renderer/chat/session/useModelAccess.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { AgentAvatar } from '#renderer/ui/AgentAvatar.tsx';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuItem, MenuLabel } from '#renderer/ui/Menu.tsx';
import { useFileDrop } from '#renderer/ui/useFileDrop.ts';
import { useRoom } from '../screen/roomContext.ts';
import type { RoomFocus } from '../screen/useRoomFocus.ts';
import type { RoomSending } from '../screen/useRoomSending.ts';
import type { RoomDraft } from './roomDraft.ts';
import { useRoomFiles } from './useRoomFiles.ts';

interface RoomComposerProps {
  draft: RoomDraft;
  field: RefObject<HTMLTextAreaElement | null>;
  sending: RoomSending;
  focus: RoomFocus;
  /** The files that the room reads with every message. */
  kept: readonly { artifactId: string }[] | undefined;
  error: string | undefined;
  /**
   * Accepts only undefined: the composer may dismiss an error but cannot raise one.
   */
  setError: (message: undefined) => void;
  /** What "/" offers. A pick answers the message that takes the text's place. */
  slash?: { items: readonly SlashItem[]; onPick: (id: string) => string };
}

/**
 * The order matters. An execution that takes an answer here is tested before one that merely
 * waits, and both before the general working text. Only without an execution does a resumable run
 * change the wording.
 */
function placeholderOf({ execution, resumes }: RoomSending): string {
  if (execution?.takesAnswer) return 'Answer the room here, or above';
  if (execution?.waitsForOwner) return 'The room waits for your answer above';
  if (execution) return 'The room is working. You can send again when it is done';
  return resumes ? 'Say how to go on, and the stopped work continues' : 'Message the room';
}

/** Where the owner writes to a room. */
export function RoomComposer({
  draft,
  field,
  sending,
  focus,
  kept,
  error,
  setError,
  slash,
}: RoomComposerProps) {
  const { key } = useRoom();
  const navigate = useNavigate();
  const listId = useId();
  const access = useModelAccess();
  const { content: input, mentions } = useStore(draft.store);
  const files = useRoomFiles(draft, mentions);
  const crew = api.programs.roomExecutionChoices.useQuery(key).data ?? [];
  const known = useMentionCandidates(input);
  // While the kept files are unknown, every file counts as not kept.
  const isKept = (id: string) => kept?.some(({ artifactId }) => artifactId === id) ?? false;
  // Lists that the room does not offer are passed as empty arrays. Agents come from the room's own
  // crew instead of the general candidates, and kept files are marked in their detail.
  const candidates = {
    agents: crew.map(({ id, name, role }) => ({ type: 'agent' as const, id, name, detail: role })),
    artifacts: known.mentionArtifacts.map((file) =>
      isKept(file.id) ? { ...file, detail: 'Kept here' } : file,
    ),
    playbooks: known.mentionPlaybooks,
    guidelines: known.mentionGuidelines,
    contextFiles: known.mentionContextFiles,
    todos: [],
    skills: [],
  };
  // Flattens the groups in their order, so that the selected index counts through one list. The
  // dropdown gets the same candidates; if the two differed, Enter could pick another item than the
  // one highlighted.
  const itemsOf = ({ query }: MentionTrigger) =>
    mentionGroups('@', query, candidates, true).flatMap(({ items }) => items);

  // Replaces the text from code, where no change event of the field reports the new cursor. The
  // key handler is given the new text explicitly because input still holds this render's old
  // value. The selection waits for the next frame, since React must first write the new value into
  // the field.
  const type = (text: string, cursor: number) => {
    draft.setInput(text);
    keys.onCursor(cursor, text);
    field.current?.focus();
    requestAnimationFrame(() => field.current?.setSelectionRange(cursor, cursor));
  };
  const pick = ({ startIndex, query }: MentionTrigger, picked: Mention) => {
    const mention = { type: picked.type, id: picked.id, name: picked.name };
    // Files go through the file helper, which may ask whether to keep them, and other mentions go
    // straight to the draft. A kept file is not added, as the room reads it with every message
    // anyway.
    if (mention.type !== 'artifact') draft.addMentions([mention]);
    else if (!isKept(mention.id)) files.mention([mention]);
    type(input.slice(0, startIndex) + input.slice(startIndex + 1 + query.length), startIndex);
  };
  // Matches anywhere in the command or its label, ignoring case; an empty query therefore lists
  // them all.
  const commandsOf = ({ query }: MentionTrigger) =>
    (slash?.items ?? []).filter(({ command, label }) =>
      `${command} ${label}`.toLowerCase().includes(query.toLowerCase()),
    );
  // Unlike a mention, a command replaces the whole text with its message and puts the cursor at
  // the end.
  const pickCommand = (id: string) => {
    const message = slash?.onPick(id);
    if (message !== undefined) type(message, message.length);
  };
  // A file that is still on its way belongs to this message.
  const canSend = sending.canSend && input.trim() !== '' && !files.isUploading;
  // The check is repeated here because Enter does not pass through the disabled button.
  const send = () => {
    if (canSend) sending.sendRoomRequest();
  };
  const keys = useComposerKeys({
    input,
    // Without slash commands "/" is an ordinary character and opens nothing.
    opens: (character) => character === '@' || (character === '/' && slash !== undefined),
    itemsOf: (trigger): readonly (SlashItem | MentionItem)[] =>
      trigger.type === '/' ? commandsOf(trigger) : itemsOf(trigger),
    // Both kinds of item arrive here, and only slash items have a command field, which tells them
    // apart.
    onPick: (trigger, item) => ('command' in item ? pickCommand(item.id) : pick(trigger, item)),
    onSend: send,
    picksWithTab: true,
  });
  const { trigger } = keys;
  // Reads the text from the element, because during a change event input is still the value from
  // before the keystroke.
  const readCursor = ({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>) =>
    keys.onCursor(currentTarget.selectionStart, currentTarget.value);
  const openMentions = () => {
    // A space is put in only where one is needed: "Hi" becomes "Hi @", while "Hi " gets just the
    // "@" and an empty field becomes "@". The new text goes through the same path as typing, so
    // the dropdown can open.
    const text = `${input}${/(?:^|\s)$/.test(input) ? '' : ' '}@`;
    type(text, text.length);
  };
  const { isDragging, dropTarget } = useFileDrop((dropped) => void files.handleDrop(dropped));

  // The pickers for teammate and model show only when there is a choice and no card is in focus.
  const { execution, choice } = sending;
  const { question } = files;
  // A card in focus takes precedence over a document. With neither, the title is undefined and the
  // "About" line is left out.
  const about = (focus.card ?? focus.document)?.title;
  // Closing the dialog for Word documents resolves the batch with an empty list, so the batch is
  // answered on that path too.
  return (
    <>
      {access.lacksModel && (
        <MissingKeyNotice onOpenSettings={() => void navigate('/settings?section=credentials')} />
      )}
      {error && (
        <p
          role="alert"
          className="flex items-center gap-2 rounded-2 bg-failed-tint py-1 pr-1 pl-3 text-ui text-failed-ink"
        >
          <span className="min-w-0 flex-1 wrap-anywhere">{error}</span>
          <IconButton icon={X} label="Dismiss" onClick={() => setError(undefined)} />
        </p>
      )}
      {/* eslint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the paperclip does the same */}
      <form
        aria-label="Message"
        data-tour="room-compose"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would reload the page.
          event.preventDefault();
          send();
        }}
        {...dropTarget}
        className={cn(
          'relative rounded-3 border border-edge bg-sheet py-2 pr-2 pl-3 shadow-1 -outline-offset-1 outline-focus focus-within:outline-2',
          isDragging && 'bg-selected outline-2 outline-dashed',
        )}
      >
        {trigger?.type === '/' && (
          <SlashCommandDropdown
            id={listId}
            kind="actions"
            query={trigger.query}
            items={commandsOf(trigger)}
            selectedIndex={keys.selectedIndex}
            onSelectedIndexChange={keys.setSelectedIndex}
            onSelect={pickCommand}
          />
        )}
        {trigger?.type === '@' && (
          <MentionDropdown
            {...candidates}
            unifiedMentions
            id={listId}
            trigger="@"
            query={trigger.query}
            selectedIndex={keys.selectedIndex}
            onSelectedIndexChange={keys.setSelectedIndex}
            onSelect={(mention) => pick(trigger, mention)}
          />
        )}
        {about !== undefined && (
          <p className="-mt-1 flex items-center gap-1.5 text-ui text-ink-2">
            <CornerDownRight className="size-3.5!" />
            <span className="truncate">About {about}</span>
            <IconButton
              icon={X}
              label="Write to the whole room instead"
              onClick={() => {
                // The draft and the focus are separate objects, so both are told that the message
                // now goes to the room.
                draft.turnToRoom();
                focus.clearTargets();
              }}
            />
          </p>
        )}
        {mentions.length > 0 && (
          <ul aria-label="Mentioned" className="-ml-1 flex flex-wrap gap-1 pb-1.5">
            {mentions.map((mention) => (
              <MentionChip
                key={`${mention.type}:${mention.id}`}
                mention={mention}
                onRemove={() => draft.dropMention(mention)}
              />
            ))}
          </ul>
        )}
        {question && (
          <div className="mb-1.5 -ml-1 flex flex-wrap items-center gap-2 rounded-2 bg-well py-1.5 pr-1.5 pl-2 text-ui">
            <p className="min-w-40 flex-1 wrap-anywhere">
              Keep “{question.name}” with this room? It is then read with every message.
              {question.error && (
                <span role="alert" className="block text-failed-ink">
                  {question.error}
                </span>
              )}
            </p>
            <Button size="sm" pending={question.isKeeping} onClick={question.keep}>
              Keep with room
            </Button>
            <Button variant="quiet" size="sm" onClick={question.useOnce}>
              Just this message
            </Button>
          </div>
        )}
        <textarea
          ref={field}
          rows={1}
          value={input}
          role="combobox"
          aria-label="Message the room"
          aria-autocomplete="list"
          aria-expanded={trigger !== undefined}
          aria-controls={trigger && listId}
          aria-activedescendant={trigger && optionId(listId, keys.selectedIndex)}
          placeholder={placeholderOf(sending)}
          onChange={(event) => {
            draft.setInput(event.target.value);
            readCursor(event);
          }}
          onSelect={readCursor}
          onFocus={keys.onFocus}
          onKeyDown={(event) => {
            // Escape stops the work only when no dropdown is open and no input method is composing
            // text, since in those cases it belongs to them and goes on to the key handler. The
            // Stop button has no such limit and also ends work that waits for an answer.
            const stops = event.key === 'Escape' && !trigger && !event.nativeEvent.isComposing;
            // Work that waits for an answer is not running: a stray key must not throw it away.
            if (!stops) keys.onKeyDown(event);
            else if (execution && !execution.waitsForOwner) execution.onStop();
          }}
          className="block field-sizing-content max-h-48 min-h-6.5 w-full resize-none py-0.75 outline-none"
        />
        <div className="mt-1.5 -ml-1.5 flex flex-wrap items-center gap-0.5">
          {choice && !focus.card && (
            <>
              <TeammatePicker crew={crew} agentId={choice.agentId} onChange={choice.setAgentId} />
              <ModelPicker {...access} selectedModel={choice.model} handleModelChange={choice.setModel} />
            </>
          )}
          <IconButton icon={AtSign} label="Mention" onClick={openMentions} />
          <IconButton
            icon={Paperclip}
            label="Attach a file"
            pending={files.isUploading}
            onClick={() => void files.handleAttach()}
          />
          <span className="ml-auto flex gap-2">
            {execution && (
              <Button size="sm" pending={execution.stopping} onClick={execution.onStop}>
                {!execution.stopping && <Square className="size-3! fill-current" />}
                Stop
              </Button>
            )}
            <Button type="submit" variant="accent" size="sm" disabled={!canSend}>
              Send
            </Button>
          </span>
        </div>
      </form>
      {files.pendingDocxBatch && (
        <DocxModeModal
          pending={files.pendingDocxBatch}
          onAllResolved={(documents) => void files.resolveDocxBatch(documents)}
          onClose={() => void files.resolveDocxBatch([])}
        />
      )}
    </>
  );
}

interface TeammatePickerProps {
  crew: readonly {
    id: string;
    name: string;
    avatar: string;
    role: string;
    /**
     * Named in the menu when the member is not available, in place of the role.
     */
    backend: string;
    available: boolean;
  }[];
  /**
   * May match nobody in the crew; the picker then shows "Coordinator".
   */
  agentId: string;
  onChange: (agentId: string) => void;
}

function TeammatePicker({ crew, agentId, onChange }: TeammatePickerProps) {
  const chosen = crew.find(({ id }) => id === agentId);
  const name = chosen?.name ?? 'Coordinator';
  // The crew is also empty while its query is loading or has failed, so the picker appears only
  // once there is someone to choose.
  if (crew.length === 0) return null;
  return (
    <Menu
      side="top"
      trigger={
        <Button variant="quiet" size="sm" aria-label={`Who answers: ${name}`}>
          <AgentAvatar avatar={chosen?.avatar ?? ''} name={name} size="sm" decorative />
          <span className="max-w-36 truncate leading-normal">{name}</span>
          <ChevronDown />
        </Button>
      }
    >
      <MenuLabel>Who answers</MenuLabel>
      {crew.map((member) => (
        <MenuItem key={member.id} disabled={!member.available} onSelect={() => onChange(member.id)}>
          {member.name}
          <span className="max-w-56 truncate text-small text-ink-2">
            {member.available ? member.role : `${member.backend} is not yet available`}
          </span>
        </MenuItem>
      ))}
    </Menu>
  );
}
