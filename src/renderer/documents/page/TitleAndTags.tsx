/*
 * Holds the two parts of the toolbar that edit a document's metadata in place. Both keep only the
 * text being typed; the name and the tags themselves come in as props and go out through a
 * callback, so the parent decides what is stored. The title hands over its text when the field is
 * left, whatever the way, while tags are handed over as a whole new list at each addition or
 * removal.
 */
import { Tag, X } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { toast } from 'sonner';
import { Button } from '#renderer/ui/Button.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';

/** Edited in place: Enter and leaving it keep the text, Escape brings the name back. */
export function Title({ name, onRename }: { name: string; onRename: (name: string) => void }) {
  // Undefined means that nothing was typed and the field shows `name`. An empty string is
  // different: it is a field that the user has cleared.
  const [typed, setTyped] = useState<string>();
  // A ref, because `blur()` calls `leave` while the key is still being handled, before a new state
  // value could be read.
  const isCancelled = useRef(false);

  // Passes the text on only if something was typed and Escape was not pressed, then resets both
  // for the next edit. The text goes out as typed, even when empty or equal to the name.
  const leave = () => {
    if (typed !== undefined && !isCancelled.current) onRename(typed);
    isCancelled.current = false;
    setTyped(undefined);
  };
  // A key that switches documents takes the field away while it has the focus, which is no blur.
  const leaveWithPage = useEffectEvent(leave);
  // The effect event lets this cleanup, set up once, read the last typed text. A plain closure
  // would hold that of the first render, which is undefined.
  useEffect(() => () => leaveWithPage(), []);

  return (
    <>
      <h1 className="sr-only">{name}</h1>
      <input
        aria-label="Document name"
        title={name}
        value={typed ?? name}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={(event) => {
          // While an input method is composing, Enter and Escape belong to it: they accept or drop
          // a candidate and must not leave the field.
          if (event.nativeEvent.isComposing) return;
          const isSaveKey = event.key === 's' && (event.ctrlKey || event.metaKey);
          // Has to be set before the blur below, which runs `leave` at once. Any other key sets it
          // back to false.
          isCancelled.current = event.key === 'Escape';
          if (event.key === 'Enter' || event.key === 'Escape' || isSaveKey) event.currentTarget.blur();
        }}
        onBlur={leave}
        className="field-sizing-content h-7 min-w-12 truncate rounded-2 px-1.5 font-semibold hover:bg-hover focus:bg-transparent"
      />
    </>
  );
}

/**
 * The rest is summed up: five tags show two pills and "+3".
 */
const TAGS_IN_TOOLBAR = 2;

export function Tags({ tags, onChange }: { tags: string[]; onChange: (tags: string[]) => void }) {
  const [isOpen, setIsOpen] = useState(false);
  const [typed, setTyped] = useState('');

  // Adds a trimmed tag, then clears and closes. A blank one is ignored, and a duplicate leaves the
  // text standing to be corrected. The comparison is exact, so `Plan` and `plan` are two tags.
  // Uniqueness matters below, where the tag is the React key and removal filters by value.
  const add = () => {
    const tag = typed.trim();
    if (tag === '') return;
    if (tags.includes(tag)) return void toast.error('Tag already exists');
    onChange([...tags, tag]);
    setTyped('');
    setIsOpen(false);
  };

  return (
    <>
      <span className="flex shrink-0 gap-1 @max-2xl:hidden">
        {tags.slice(0, TAGS_IN_TOOLBAR).map((tag) => (
          <Pill key={tag}>
            <span className="max-w-24 truncate">{tag}</span>
          </Pill>
        ))}
        {tags.length > TAGS_IN_TOOLBAR && <Pill>+{tags.length - TAGS_IN_TOOLBAR}</Pill>}
      </span>
      <Popover
        label="Tags"
        open={isOpen}
        onOpenChange={setIsOpen}
        trigger={<IconButton icon={Tag} label="Add tag" />}
      >
        <form
          className="flex gap-2"
          onSubmit={(event) => {
            // Otherwise the browser would submit the form and load the page anew.
            event.preventDefault();
            add();
          }}
        >
          <Input
            size="sm"
            aria-label="New tag"
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
          <Button size="sm" type="submit">
            Add
          </Button>
        </form>
        <ul className="mt-2 empty:hidden">
          {tags.map((tag) => (
            <li key={tag} className="flex items-center justify-between gap-2 wrap-anywhere">
              {tag}
              <IconButton
                icon={X}
                label={`Remove ${tag}`}
                onClick={() => onChange(tags.filter((other) => other !== tag))}
              />
            </li>
          ))}
        </ul>
      </Popover>
    </>
  );
}
