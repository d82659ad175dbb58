/*
 * Draws the tools above the slide and sends each choice to the deck. What a tool shows or allows
 * is worked out on each render from the store's state and from `formatting`. Small local builders
 * make the buttons, menu items and color menus, and all of them hand the keys back to the slide
 * before they act. Changes to slides and elements go through the commands, changes to text through
 * `formatting`, and the theme straight to the store. The surrounding fieldset is disabled while
 * the deck cannot be edited.
 */
import {
  AlignCenter,
  AlignLeft,
  AlignRight,
  ArrowDown,
  ArrowUp,
  Baseline,
  Bold,
  BringToFront,
  ChevronDown,
  Copy,
  Ellipsis,
  ImagePlus,
  Italic,
  List,
  ListOrdered,
  PaintBucket,
  Palette,
  Plus,
  Redo2,
  SendToBack,
  Shapes,
  Trash2,
  Type,
  Underline,
  Undo2,
  type LucideIcon,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import {
  BUILTIN_THEMES,
  changeTheme,
  createElement,
  DEFAULT_FONT_SIZE,
  updateElementStyle,
  type SlideTheme,
} from '#shared/slides/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuChoice, MenuItem, MenuSeparator } from '#renderer/ui/Menu.tsx';
import {
  addSlide,
  arrange,
  changeSelected,
  changeSlide,
  deleteCurrentSlide,
  deleteSelected,
  duplicateCurrentSlide,
  insertElements,
  moveCurrentSlide,
} from './commands.ts';
import { currentSlide, selectedElements, type DeckStore } from './deckStore.ts';
import type { Formatting } from './textModel.ts';

/**
 * Only the choices: the button shows the size of the text even if it is none of these.
 */
const FONT_SIZES = [10, 12, 14, 16, 18, 20, 24, 28, 32, 36, 44, 54, 72];
/**
 * The first entry goes into the element's content, the second is the label. `as const` keeps the
 * first as a literal type, which the content needs.
 */
const SHAPES = [
  ['rect', 'Rectangle'],
  ['ellipse', 'Ellipse'],
  ['triangle', 'Triangle'],
  ['arrow', 'Arrow'],
  ['line', 'Line'],
] as const;
/**
 * The first entry names both the field read from the current format and the field written back.
 */
const STYLES = [
  ['bold', 'Bold', Bold],
  ['italic', 'Italic', Italic],
  ['underline', 'Underline', Underline],
] as const;
const ALIGNMENTS = [
  ['left', 'Align left', AlignLeft],
  ['center', 'Align center', AlignCenter],
  ['right', 'Align right', AlignRight],
] as const;
const LISTS = [
  ['disc', 'Bullets', List],
  ['number', 'Numbers', ListOrdered],
] as const;
/**
 * These come after the theme's colors, so a theme color that equals one of them keeps its place
 * and the plain name is dropped.
 */
const PLAIN_COLORS = {
  Black: '#000000',
  White: '#FFFFFF',
  Red: '#C62828',
  Amber: '#F2A900',
  Green: '#2E7D32',
};

interface SlideToolbarProps {
  store: DeckStore;
  formatting: Formatting;
  /** Missing where pictures cannot be stored. */
  onPictures: ((files: File[]) => void) | undefined;
  /** Gives the keys back to the slide. */
  onDone: () => void;
}

export function SlideToolbar({ store, formatting, onPictures, onDone }: SlideToolbarProps) {
  const state = useStore(store);
  const { deck } = state;
  // Missing when no slide is current. That switches off adding, filling and arranging, while new
  // slides and themes stay available. The move items compare it by identity with the first and
  // last slide of the deck.
  const slide = currentSlide(state);
  const selected = selectedElements(state);
  // The text tools read `current` and write back the opposite: while bold is on, a press sends {
  // bold: false }, and pressing the active list kind sends 'none'. A missing alignment counts as
  // left.
  const { current, hasText } = formatting;

  // `onDone` has to run before the action. An action that opens a text for typing would otherwise
  // lose the focus again to the slide.
  const chosen =
    <Value,>(action: (value: Value) => void) =>
    (value: Value) => {
      onDone();
      action(value);
    };
  // The label doubles as the React key, so labels within one menu have to differ.
  const item = (label: string, icon: LucideIcon | undefined, action: () => void, disabled = false) => (
    <MenuItem key={label} icon={icon} disabled={disabled} onSelect={chosen<void>(action)}>
      {label}
    </MenuItem>
  );
  // Preventing the default on mouse down keeps the focus, and with it the text selection, where it
  // is until the click acts on it. Without `isOn` the button has no pressed state at all, so it is
  // not announced as a toggle.
  const button = (label: string, icon: LucideIcon, action: () => void, disabled: boolean, isOn?: boolean) => (
    <IconButton
      key={label}
      {...{ label, icon, disabled }}
      aria-pressed={isOn}
      className="aria-pressed:bg-selected"
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => {
        onDone();
        action();
      }}
    />
  );
  const menu = (label: string, icon: LucideIcon, disabled: boolean, items: ReactNode) => (
    <Menu trigger={<IconButton {...{ label, icon, disabled }} />}>{items}</Menu>
  );
  // The options are built from the deck's present theme, so they follow a change of theme.
  const colors = (
    label: string,
    icon: LucideIcon,
    disabled: boolean,
    value: string | undefined,
    set: (color: string) => void,
  ) =>
    menu(
      label,
      icon,
      disabled,
      <MenuChoice
        label={label}
        options={colorOptions(deck.theme)}
        value={value ?? ''}
        onValueChange={chosen(set)}
      />,
    );

  const addText = () => {
    insertElements(store, [createElement(deck)]);
    // `insertElements` leaves the new box selected, which is how its id is found. The state has to
    // be read afresh, since the one from this render dates from before the insertion.
    store.editText(store.getState().selectedIds[0] ?? '');
  };
  // With nothing selected the color goes to the slide's background. Otherwise all selected
  // elements are colored in one change: for a rectangle and a line, the rectangle gets it as fill
  // and the line as stroke, having no area to fill.
  const fill = (color: string) => {
    if (selected.length === 0) return changeSlide(store, () => ({ background: { color } }));
    changeSelected(store, (soFar, slideId, { id, content }) =>
      updateElementStyle(
        soFar,
        slideId,
        id,
        content.kind === 'shape' && content.shape === 'line' ? { stroke: color } : { fill: color },
      ),
    );
  };
  const divider = <span className="mx-1 h-4 w-px bg-line" />;

  return (
    <fieldset
      aria-label="Slide tools"
      disabled={!state.isEditable}
      className="flex min-h-10 min-w-0 shrink-0 flex-wrap items-center gap-0.5 border-b border-line px-2 py-1"
    >
      <Menu
        trigger={
          <Button size="sm" variant="quiet">
            <Plus />
            New slide
          </Button>
        }
      >
        {deck.layouts.map((layout) => item(layout.name, undefined, () => addSlide(store, layout)))}
        {deck.layouts.length === 0 && item('Blank', undefined, () => addSlide(store))}
      </Menu>
      {button('Undo', Undo2, store.undo, state.past.length === 0)}
      {button('Redo', Redo2, store.redo, state.future.length === 0)}
      {divider}
      {button('Add text', Type, addText, !slide)}
      {menu(
        'Add shape',
        Shapes,
        !slide,
        SHAPES.map(([shape, label]) =>
          item(label, undefined, () => {
            // A line gets no height and lies halfway down: in a deck 720 high, y is 360 and h is
            // 0. Its view then adds the margin for thin elements, so that it can still be hit.
            // Other shapes keep the rectangle they are created with.
            const element = createElement(deck, { content: { kind: 'shape', shape } });
            insertElements(store, [
              shape === 'line'
                ? { ...element, rect: { ...element.rect, y: deck.height / 2, h: 0 } }
                : element,
            ]);
          }),
        ),
      )}
      {onPictures && button('Add picture', ImagePlus, () => pickPictures(onPictures), !slide)}
      {divider}
      <Menu
        className="min-w-24"
        trigger={
          <Button size="sm" variant="quiet" disabled={!hasText} className="px-1.5">
            <span className="sr-only">Text size</span>
            {current.fontSize ?? DEFAULT_FONT_SIZE}
            <ChevronDown />
          </Button>
        }
      >
        <MenuChoice
          label="Text size"
          options={FONT_SIZES.map((size) => ({ value: String(size), label: String(size) }))}
          value={String(current.fontSize ?? DEFAULT_FONT_SIZE)}
          onValueChange={chosen((size: string) => formatting.setRuns({ fontSize: Number(size) }))}
        />
      </Menu>
      {STYLES.map(([key, label, icon]) =>
        button(
          label,
          icon,
          () => formatting.setRuns({ [key]: !current[key] }),
          !hasText,
          Boolean(current[key]),
        ),
      )}
      {colors('Text color', Baseline, !hasText, current.color, (color) => formatting.setRuns({ color }))}
      {ALIGNMENTS.map(([align, label, icon]) =>
        button(
          label,
          icon,
          () => formatting.setParagraphs({ align }),
          !hasText,
          hasText && (current.align ?? 'left') === align,
        ),
      )}
      {LISTS.map(([bullet, label, icon]) =>
        button(
          label,
          icon,
          () => formatting.setParagraphs({ bullet: current.bullet === bullet ? 'none' : bullet }),
          !hasText,
          current.bullet === bullet,
        ),
      )}
      {divider}
      {colors(
        selected[0] ? 'Fill color' : 'Slide background',
        PaintBucket,
        !slide,
        selected[0] ? selected[0].style.fill : slide?.background?.color,
        fill,
      )}
      {menu(
        'Theme',
        Palette,
        false,
        <MenuChoice
          label="Theme"
          options={BUILTIN_THEMES.map(({ id, name, palette }) => ({
            value: id,
            label: name,
            mark: swatch(palette.accent),
          }))}
          value={deck.theme.id}
          onValueChange={chosen((id: string) =>
            store.change(changeTheme(deck, BUILTIN_THEMES.find((theme) => theme.id === id) ?? deck.theme)),
          )}
        />,
      )}
      {menu(
        'Arrange',
        Ellipsis,
        !slide,
        <>
          {item('Bring to front', BringToFront, () => arrange(store, 'front'), !selected[0])}
          {item('Send to back', SendToBack, () => arrange(store, 'back'), !selected[0])}
          {item('Duplicate selection', Copy, () => insertElements(store, selected), !selected[0])}
          {item('Delete selection', Trash2, () => deleteSelected(store), !selected[0])}
          <MenuSeparator />
          {item('Move slide up', ArrowUp, () => moveCurrentSlide(store, -1), slide === deck.slides[0])}
          {item('Move slide down', ArrowDown, () => moveCurrentSlide(store, 1), slide === deck.slides.at(-1))}
          {item('Duplicate slide', Copy, () => duplicateCurrentSlide(store))}
          {item('Delete slide', Trash2, () => deleteCurrentSlide(store))}
        </>,
      )}
    </fieldset>
  );
}

/**
 * The input is never put into the page; clicking it is enough to open the dialog. Being new each
 * time, it also reports a file that was picked before. Closing the dialog without a choice calls
 * nothing.
 */
function pickPictures(onPicked: (files: File[]) => void) {
  const picker = Object.assign(document.createElement('input'), {
    type: 'file',
    multiple: true,
    accept: 'image/png,image/jpeg,image/gif,image/webp',
  });
  picker.addEventListener('change', () => onPicked([...(picker.files ?? [])]));
  picker.click();
}

const swatch = (background: string) => (
  <span className="size-4 rounded-full border border-line-2" style={{ background }} />
);

function colorOptions({ palette: { primary, secondary, accent, text, background } }: SlideTheme) {
  const named = {
    Heading: primary,
    Secondary: secondary,
    Accent: accent,
    Text: text,
    Background: background,
    ...PLAIN_COLORS,
  };
  // Keeps an entry only if it is the first with its color. With a background of '#FFFFFF',
  // "Background" stays and "White" goes. The color is the option's value, so two entries with the
  // same one could not be told apart.
  return Object.entries(named)
    .filter(([, color], at, all) => all.findIndex(([, other]) => other === color) === at)
    .map(([label, value]) => ({ label, value, mark: swatch(value) }));
}
