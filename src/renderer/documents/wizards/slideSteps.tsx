/*
 * Two steps of the slide wizard: one edits the plan, the other pages through the deck made from
 * the written markdown. The plan step keeps no state of its own; each edit leaves through a
 * callback and shows once the parent passes new props. The preview step builds a deck from
 * markdown and spec, remembers just which slide is shown, and hands that same deck object to
 * `onCreate`, so what was looked at is what gets created.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { PlannedSlide, SlideSpec } from '#shared/schemas/generation.ts';
import { baseSlideCss, type Presentation } from '#shared/slides/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { optionsOf, Select } from '#renderer/ui/Select.tsx';
import { Step } from '#renderer/ui/Step.tsx';
import { SlidePicture } from '../slides/SlideList.tsx';
import { isBlank, KeyPoints, PlanList, TextField, TitleInput } from './PlanList.tsx';
import { deckOf, newSlide, PRESETS } from './plans.ts';

/**
 * The target width for the preview. Dividing it by the deck's own width gives the scale, so a deck
 * 1152 wide is drawn at 0.5.
 */
const PREVIEW_WIDTH = 576;

const LAYOUTS = optionsOf<PlannedSlide['layout']>({
  'title-slide': 'Title',
  content: 'Bullets',
  'two-column': 'Two columns',
  quote: 'Quote',
  comparison: 'Comparison',
  closing: 'Closing',
});

interface SlidePlanStepProps {
  spec: SlideSpec;
  slides: PlannedSlide[];
  /**
   * Receives the changed fields alone, so the parent has to merge them into its spec.
   * `visualStyle` is sent whole, because a shallow merge would otherwise lose its untouched parts.
   */
  onSpecChange: (changes: Partial<SlideSpec>) => void;
  /**
   * Unlike `onSpecChange`, this receives the complete new list, which replaces the old one.
   */
  onSlidesChange: (slides: PlannedSlide[]) => void;
  onDiscard: () => void;
  onWrite: () => void;
}

export function SlidePlanStep({
  spec,
  slides,
  onSpecChange,
  onSlidesChange,
  onDiscard,
  onWrite,
}: SlidePlanStepProps) {
  const { visualStyle } = spec;
  // Undefined when the stored id matches no preset. The select then falls back to its "Custom"
  // placeholder and the sample shows no mood.
  const preset = PRESETS.find(({ id }) => id === visualStyle.presetId);
  const applyPreset = (presetId: string) => {
    // An unknown id falls back to the current style, so colours and fonts stay as they are instead
    // of the destructuring failing on undefined.
    const { palette, fontHeading, fontBody } = PRESETS.find(({ id }) => id === presetId) ?? visualStyle;
    // The old style is spread first so that the preset's palette and fonts win, while fields not
    // named here are carried over.
    onSpecChange({ visualStyle: { ...visualStyle, palette, fontHeading, fontBody, presetId } });
  };
  // Writing stays disabled while the name or one of the slide titles is blank: a named deck with
  // the titles "Intro" and "" cannot go on. Blank audience, tone or key points do not block it.
  return (
    <Step
      title="Check the plan"
      text="Next the slides are written, and you see them before the deck is created."
      actions={
        <>
          <Button variant="quiet" onClick={onDiscard}>
            Discard this plan
          </Button>
          <Button
            variant="accent"
            disabled={[spec.name, ...slides.map(({ title }) => title)].some(isBlank)}
            onClick={onWrite}
          >
            Write the slides
          </Button>
        </>
      }
    >
      <TextField isRequired label="Name" value={spec.name} onChange={(name) => onSpecChange({ name })} />
      <div className="grid grid-cols-2 items-start gap-3">
        <TextField
          label="Audience"
          value={spec.audience}
          onChange={(audience) => onSpecChange({ audience })}
        />
        <TextField label="Tone" value={spec.tone} onChange={(tone) => onSpecChange({ tone })} />
        <Field label="Look">
          <Select
            placeholder="Custom"
            options={PRESETS.map(({ id, name }) => ({ value: id, label: name }))}
            value={preset?.id ?? null}
            onValueChange={applyPreset}
          />
        </Field>
        <StyleSample {...visualStyle} mood={preset?.mood ?? ''} />
      </div>
      <PlanList
        heading="Slides"
        noun="slide"
        items={slides}
        keyOf={({ id }) => id}
        create={newSlide}
        onChange={onSlidesChange}
        head={(slide, update, name) => (
          <>
            <TitleInput
              label={`Title of ${name}`}
              value={slide.title}
              onChange={(title) => update({ title })}
            />
            <Select
              aria-label={`Layout of ${name}`}
              className="w-36"
              options={LAYOUTS}
              value={slide.layout}
              onValueChange={(layout) => update({ layout })}
            />
          </>
        )}
        body={(slide, update, name) => (
          <KeyPoints
            label={`Key points of ${name}`}
            value={slide.keyPoints}
            onChange={(keyPoints) => update({ keyPoints })}
          />
        )}
      />
    </Step>
  );
}

/**
 * Colours and fonts are inline styles because they come from the spec at run time. The caller puts
 * `mood` after the spread style, so the preset's mood is shown and not the one in the spec; an
 * empty one leaves out the last paragraph.
 */
function StyleSample({ palette, fontHeading, fontBody, mood }: SlideSpec['visualStyle']) {
  return (
    <div
      className="rounded-2 border border-line p-3"
      style={{ background: palette.background, color: palette.text }}
    >
      <p className="font-bold" style={{ color: palette.primary, fontFamily: fontHeading }}>
        Slide Heading
      </p>
      <p className="text-small" style={{ fontFamily: fontBody }}>
        Body text · <span style={{ color: palette.accent }}>accent highlight</span>
      </p>
      {mood && <p className="mt-2 border-t border-current/20 pt-1.5 text-small">{mood}</p>}
    </div>
  );
}

interface DeckPreviewStepProps {
  spec: SlideSpec;
  markdown: string;
  /**
   * While true, the way back is withheld and the create button is pending, so the step stays in
   * place until the request has ended.
   */
  isCreating: boolean;
  onBack: () => void;
  onCreate: (deck: Presentation) => void;
}

export function DeckPreviewStep({ spec, markdown, isCreating, onBack, onCreate }: DeckPreviewStepProps) {
  // Memoized so that paging, which renders again, does not rebuild the deck. It is rebuilt when
  // the markdown or the spec object changes.
  const deck = useMemo(() => deckOf(markdown, spec), [markdown, spec]);
  // Counts from 0, while the label adds 1: with three slides, 2 reads "Slide 3 of 3" and disables
  // the next button.
  const [shown, setShown] = useState(0);
  const { width, height, theme, slides } = deck;
  // Undefined if the deck has no slide at this index; the picture, its label and the notes are
  // guarded for that.
  const slide = slides[shown];
  // The picture has the role of an image, so its inner text is not exposed to assistive technology
  // and this label stands in for it. Runs are pieces of one paragraph and are joined without a gap
  // ("Net " and "sales" give "Net sales"); paragraphs are later joined with ". ". Elements that
  // are not text add nothing.
  const words = slide?.elements
    .flatMap(({ content }) => (content.kind === 'text' ? content.paragraphs : []))
    .map(({ runs }) => runs.map(({ text }) => text).join(''));
  return (
    <Step
      title={spec.name}
      onBack={isCreating ? undefined : onBack}
      actions={
        <Button variant="accent" pending={isCreating} onClick={() => onCreate(deck)}>
          Create deck
        </Button>
      }
    >
      <style>{baseSlideCss()}</style>
      {slide && (
        <div
          role="img"
          aria-label={words?.join('. ')}
          className="mx-auto overflow-hidden rounded-2 border border-line"
        >
          <SlidePicture {...{ slide, width, height, theme }} scale={PREVIEW_WIDTH / width} />
        </div>
      )}
      <div className="flex items-center justify-center gap-2 text-ui">
        <IconButton
          icon={ChevronLeft}
          label="Previous slide"
          disabled={shown === 0}
          onClick={() => setShown(shown - 1)}
        />
        <span aria-live="polite">{`Slide ${shown + 1} of ${slides.length}`}</span>
        <IconButton
          icon={ChevronRight}
          label="Next slide"
          disabled={shown === slides.length - 1}
          onClick={() => setShown(shown + 1)}
        />
      </div>
      {slide?.notes && <p className="text-small text-ink-2">Speaker notes: {slide.notes}</p>}
    </Step>
  );
}
