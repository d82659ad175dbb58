import { api } from '#renderer/shell/procedures/index.ts';

/** A deck's first slide as the exports draw it. */
export function SlideThumbnail({ id }: { id: string }) {
  const { data } = api.artifacts.getSlideThumbnail.useQuery({ id });
  return data?.thumbnailDataUrl ? (
    <img src={data.thumbnailDataUrl} alt="Slide preview" className="h-20 w-full object-cover" />
  ) : (
    <div className="grid h-20 place-items-center bg-well text-small text-ink-2">Slides preview</div>
  );
}
