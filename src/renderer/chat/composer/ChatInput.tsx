/*
 * Renders the message form: the growing text field, its pick lists, the chips of mentioned things
 * and the row of buttons below. The text, the mentions and the research switch live in the chat
 * session; this component itself keeps only a count of the chats shown. Each change of text or
 * cursor goes through useComposerKeys, which decides whether a list is open and which entry is
 * marked, and the matching dropdown draws that state. A pick by key or by mouse ends in the same
 * two functions, which cut the typed query out of the text. Enter and the Send button are both
 * held back by one condition.
 */
import { AtSign, Compass, Paperclip, Square, X } from 'lucide-react';
import { useEffect, useId, useRef, useState, type SyntheticEvent } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { offerFocus } from '#renderer/ui/pageFocus.ts';
import { useFileDrop } from '#renderer/ui/useFileDrop.ts';
import { listFormTemplates } from '../session/formTemplates.ts';
import type { ChatSession } from '../session/useChatSession.ts';
import { takesSentence } from '../session/usePanels.ts';
import { useAssistantPersona } from '../thread/Faces.tsx';
import { VoiceInput } from '../voice/VoiceInput.tsx';
import { AgentPicker } from './AgentPicker.tsx';
import { MENTION_KINDS, MentionDropdown } from './MentionDropdown.tsx';
import {
  mentionGroups,
  type Mention,
  type MentionCandidates,
  type MentionItem,
  type MentionTrigger,
} from './mentions.ts';
import { ModelPicker } from './ModelPicker.tsx';
import { optionId } from './PickList.tsx';
import { ResearchModeTooltip } from './ResearchMode.tsx';
import { SlashCommandDropdown, type SlashItem } from './SlashCommandDropdown.tsx';
import { useComposerKeys } from './useComposerKeys.ts';

interface ChatInputProps {
  chat: ChatSession;
  /**
   * Locks the text field and voice input, and keeps canSend false.
   */
  disabled?: boolean;
  /** In place of the general invitation, while nothing goes on. */
  idlePlaceholder?: string;
  /** Beside the work that it is about: without the choice of a model, and without research. */
  compact?: boolean;
}

/**
 * Command and label are searched as one lower-case string, so a query may fit either. An empty
 * query, right after "/", lists every form.
 */
const slashItems = (query: string): SlashItem[] =>
  listFormTemplates().filter(({ command, label }) =>
    `${command} ${label}`.toLowerCase().includes(query.toLowerCase()),
  );

/** Where the owner writes. */
export function ChatInput({ chat, disabled = false, idlePlaceholder, compact = false }: ChatInputProps) {
  // The draft belongs to the session, so setInput and setMentions change what the chat will send
  // and not a local copy.
  const { input, setInput, mentions, setMentions, isStreaming, isStopping, pendingPanel, researchMode } =
    chat;
  // Gives direct access to focus and cursor, which React does not control through the value.
  const field = useRef<HTMLTextAreaElement>(null);
  // Joins the field to its list for assistive technology: aria-controls names the list and
  // aria-activedescendant the marked option. The dropdowns must get this same id, because the
  // focus itself never moves into the list.
  const listId = useId();
  const { activeSessionId: id, begunId } = chat;
  // The count rises when another chat is shown. It keys VoiceInput and drives the focus effect, so
  // a rise remounts the one and runs the other.
  const [place, setPlace] = useState({ id, begunId, count: 0 });
  // State is set while rendering, which React allows because storing the new id makes this
  // condition false on the next pass. Say place holds id null, begunId null, count 0: when chat
  // "a" begins, id and begunId both become "a" and the count stays 0. Going on to "b" makes it 1,
  // and an empty new chat 2. Opening "a" from there makes it 3, since begunId was "a" already and
  // so nothing has just begun.
  if (place.id !== id) {
    // A chat that has just been begun from here is still the same place.
    const isSame = place.id === null && id === begunId && begunId !== place.begunId;
    setPlace({ id, begunId, count: place.count + (isSame ? 0 : 1) });
  }
  // Both the key handling and MentionDropdown read from this one object, so they filter the same
  // entries.
  const candidates: MentionCandidates = {
    agents: chat.mentionAgents,
    artifacts: chat.mentionArtifacts,
    playbooks: chat.mentionPlaybooks,
    guidelines: chat.mentionGuidelines,
    contextFiles: chat.mentionContextFiles,
    todos: chat.mentionTodos,
    skills: chat.mentionSkills,
  };
  // Flattens the groups in listed order. MentionDropdown numbers its rows in the same way, and
  // selectedIndex marks the right row only while the two agree.
  const itemsOf = ({ type, query }: MentionTrigger) =>
    mentionGroups(type, query, candidates).flatMap(({ items }) => items);

  /** Takes what was typed for the list out of the text, with the blank after it. */
  const dropTyped = ({ startIndex, query }: MentionTrigger) => {
    // The one extra place is the trigger character. In "see #q3 now" with the cursor after "q3",
    // startIndex is 4 and end is 7; a blank stands there, so the rest is taken from 8 and "see
    // now" remains. Letters after the cursor are not part of the query and stay.
    const end = startIndex + 1 + query.length;
    const text = input.slice(0, startIndex) + input.slice(input[end] === ' ' ? end + 1 : end);
    setInput(text);
    // The new text is handed over because input still holds the old one until the next render.
    keys.onCursor(startIndex, text);
    field.current?.focus();
    // Waits until React has written the shorter value into the field, since a new value can move
    // the cursor to the end.
    requestAnimationFrame(() => field.current?.setSelectionRange(startIndex, startIndex));
  };
  // Turns a picked entry into a chip. Copying the three fields leaves out the detail that list
  // items may carry.
  const pickMention = (trigger: MentionTrigger, mention: Mention) => {
    const { type, id, name } = mention;
    // Type and id together tell mentions apart, as things of different kinds may share an id.
    // Picking one a second time leaves the list as it is, but the typed query still goes.
    setMentions((known) =>
      known.some((other) => other.type === type && other.id === id) ? known : [...known, { type, id, name }],
    );
    dropTyped(trigger);
  };
  // A form leaves no chip: the typed command is removed and only the id goes on to the chat.
  const pickForm = (trigger: MentionTrigger, id: string) => {
    dropTyped(trigger);
    chat.openFormTemplate(id);
  };

  // Blank text cannot be sent, and mentions alone are not enough. A running answer does not block
  // sending, so the owner can add to it.
  const canSend = !disabled && input.trim() !== '' && !chat.lacksModel && !chat.isRouting;
  const keys = useComposerKeys({
    input,
    // Without forms a slash is only a slash.
    opens: (type) => type !== '/' || listFormTemplates().length > 0,
    // The order must be that of the open dropdown, because the hook picks by position in this
    // array.
    itemsOf: (trigger): readonly (SlashItem | MentionItem)[] =>
      trigger.type === '/' ? slashItems(trigger.query) : itemsOf(trigger),
    // Only slash items have a command, so its presence tells the two kinds apart.
    onPick: (trigger, item) => ('command' in item ? pickForm(trigger, item.id) : pickMention(trigger, item)),
    // The hook calls this for Enter without Shift while no list is open. It bypasses the form's
    // submit event, so canSend has to be checked here too.
    onSend: () => canSend && chat.handleSend(),
  });
  // Undefined while no list is open, also after Escape has closed one for the current word.
  const { trigger } = keys;
  // Reads text and cursor from the same element. During a change event input is still the previous
  // text, and the new cursor position would not fit it.
  const readCursor = ({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>) =>
    keys.onCursor(currentTarget.selectionStart, currentTarget.value);

  // Does what typing "@" would do, so the list opens by the usual way.
  const openMentions = () => {
    const at = field.current?.selectionStart ?? input.length;
    // A trigger character inside a word opens nothing, hence the blank before it. With "ask" and
    // the cursor at 3 the text becomes "ask @" and the cursor goes to 5.
    const typed = at === 0 || /\s/.test(input[at - 1] ?? '') ? '@' : ' @';
    const text = input.slice(0, at) + typed + input.slice(at);
    setInput(text);
    keys.onCursor(at + typed.length, text);
    field.current?.focus();
    // As in dropTyped, the cursor can only be placed once the new text is in the field.
    requestAnimationFrame(() => field.current?.setSelectionRange(at + typed.length, at + typed.length));
  };

  // Whoever opens a chat wants to write in it. While one begins, they may have turned to something else.
  useEffect(() => offerFocus(field.current), [place.count, chat.newTabs]);
  // A suggestion that was pressed is there to be sent, or changed.
  useEffect(() => {
    // Moves the focus only out of the message log, so a changed text does not pull it from other
    // controls.
    if (input !== '' && document.activeElement?.closest('[role=log]')) field.current?.focus();
  }, [input]);
  // What the owner pressed last has done its work and gone.
  const asked = pendingPanel?.inputId;
  // When a focused element is removed, the browser falls back to the body. Finding the body active
  // therefore means that no other control would lose the focus.
  useEffect(() => {
    if (document.activeElement === document.body) field.current?.focus();
  }, [asked, isStreaming, chat.canUseLLM]);

  const assistant = useAssistantPersona();
  // The general assistant lends its name while the chat has no agent of its own.
  const { name } = chat.activeAgent ?? assistant;
  const { isDragging, dropTarget } = useFileDrop((files) => void chat.handleDrop(files));
  return (
    // eslint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the paperclip does the same
    <form
      aria-label="Message"
      {...dropTarget}
      onSubmit={(event) => {
        // The browser would otherwise submit the form itself and load a page.
        event.preventDefault();
        if (canSend) chat.handleSend();
      }}
      className={cn(
        'relative rounded-3 border border-edge bg-sheet py-2 pr-2 pl-3 shadow-1 -outline-offset-1 outline-focus focus-within:outline-2',
        isDragging && 'bg-selected outline-2 outline-dashed',
      )}
    >
      {trigger &&
        (trigger.type === '/' ? (
          <SlashCommandDropdown
            id={listId}
            query={trigger.query}
            items={slashItems(trigger.query)}
            selectedIndex={keys.selectedIndex}
            onSelectedIndexChange={keys.setSelectedIndex}
            onSelect={(id) => pickForm(trigger, id)}
          />
        ) : (
          <MentionDropdown
            {...candidates}
            id={listId}
            trigger={trigger.type}
            query={trigger.query}
            selectedIndex={keys.selectedIndex}
            onSelectedIndexChange={keys.setSelectedIndex}
            onSelect={(mention) => pickMention(trigger, mention)}
          />
        ))}
      {mentions.length > 0 && (
        <ul aria-label="Mentioned" className="-ml-1 flex flex-wrap gap-1 pb-1.5">
          {mentions.map((mention) => (
            <MentionChip
              key={`${mention.type}:${mention.id}`}
              mention={mention}
              onRemove={() => setMentions((known) => known.filter((other) => other !== mention))}
            />
          ))}
        </ul>
      )}
      <textarea
        ref={field}
        rows={1}
        value={input}
        disabled={disabled}
        aria-label="Message"
        aria-expanded={trigger !== undefined}
        aria-controls={trigger && listId}
        aria-activedescendant={trigger && optionId(listId, keys.selectedIndex)}
        role="combobox"
        aria-autocomplete="list"
        placeholder={placeholder(name, {
          isAsked: pendingPanel !== null && !pendingPanel.local,
          takesAnswer: takesSentence(pendingPanel),
          isStreaming,
          idlePlaceholder,
        })}
        onChange={(event) => {
          setInput(event.target.value);
          readCursor(event);
        }}
        onSelect={readCursor}
        onFocus={keys.onFocus}
        onKeyDown={keys.onKeyDown}
        className="block field-sizing-content max-h-48 min-h-6.5 w-full resize-none py-0.75 outline-none"
      />
      <div className="mt-1.5 -ml-1.5 flex flex-wrap items-center gap-0.5">
        {!chat.isPinned && <AgentPicker {...chat} />}
        {!compact && <ModelPicker {...chat} />}
        {!compact && (
          <ResearchModeTooltip researchMode={researchMode}>
            <Button
              variant="quiet"
              size="sm"
              aria-label="Research"
              aria-pressed={researchMode}
              onClick={() => chat.setResearchMode(!researchMode)}
              className={cn('w-7 px-0', researchMode && 'bg-selected text-accent-ink')}
            >
              <Compass className="size-4!" />
            </Button>
          </ResearchModeTooltip>
        )}
        <IconButton icon={AtSign} label="Mention" onClick={openMentions} />
        <IconButton
          icon={Paperclip}
          label="Attach a file"
          pending={chat.isUploading}
          onClick={() => void chat.handleAttach()}
        />
        <VoiceInput
          // What is said belongs to the chat that it was begun in, also when it is written down later.
          key={place.count}
          textareaRef={field}
          value={input}
          getText={() => chat.readInput(chat.activeSessionId)}
          onChange={(text) => setInput(text, chat.activeSessionId)}
          disabled={disabled}
        />
        <span className="ml-auto flex gap-2">
          {isStreaming && (
            <Button size="sm" pending={isStopping} onClick={() => void chat.handleCancel()}>
              {!isStopping && <Square className="size-3! fill-current" />}
              Stop
            </Button>
          )}
          <Button type="submit" variant="accent" size="sm" disabled={!canSend}>
            Send
          </Button>
        </span>
      </div>
    </form>
  );
}

/**
 * The first case that fits wins: a panel that takes a typed answer, then one that must be answered
 * above, then a running answer. Only when none applies does idlePlaceholder count, with the
 * general invitation in its absence.
 */
function placeholder(
  name: string,
  {
    isAsked,
    takesAnswer,
    isStreaming,
    idlePlaceholder,
  }: { isAsked: boolean; takesAnswer: boolean; isStreaming: boolean; idlePlaceholder: string | undefined },
) {
  if (takesAnswer) return `Answer ${name} here, or above`;
  if (isAsked) return `${name} waits for your answer above, and reads what you write here after that`;
  return isStreaming
    ? `Ask, or add to what ${name} is doing`
    : (idlePlaceholder ?? `Ask ${name}, or say what should get done`);
}

/**
 * Renders a list item, so it needs a list around it. It changes nothing itself: the parent drops
 * the mention in onRemove.
 */
export function MentionChip({
  mention: { type, name },
  onRemove,
}: {
  mention: Mention;
  onRemove: () => void;
}) {
  // The kind is shown only by its icon, so its label becomes the accessible name of the icon.
  const [kind, Icon] = MENTION_KINDS[type];
  return (
    <li className="flex h-6 items-center gap-1.5 rounded-2 bg-selected pr-0.5 pl-2 text-small font-medium">
      <Icon aria-label={kind} className="size-3.5!" />
      <span className="max-w-56 truncate">{name}</span>
      <button
        type="button"
        aria-label={`Remove ${name}`}
        onClick={onRemove}
        className="grid size-5 place-items-center rounded-1 hover:bg-hover"
      >
        <X className="size-3!" />
      </button>
    </li>
  );
}
