const BLOCK_FRAMES = 4096;

/** Hands on the sound of a stream as it comes, with its rate. What it answers ends that. */
export function captureAudio(
  stream: MediaStream,
  onBlock: (samples: Float32Array, rate: number) => void,
): () => void {
  const context = new AudioContext();
  const source = context.createMediaStreamSource(stream);
  const processor = context.createScriptProcessor(BLOCK_FRAMES, 1, 1);
  // A node only works while it leads to the speakers, which must stay silent.
  const silence = context.createGain();
  silence.gain.value = 0;
  processor.onaudioprocess = ({ inputBuffer }) => onBlock(inputBuffer.getChannelData(0), context.sampleRate);
  source.connect(processor).connect(silence).connect(context.destination);

  return () => {
    processor.onaudioprocess = null;
    for (const node of [source, processor, silence]) node.disconnect();
    context.close().catch(() => {
      // Nothing listens to it any more.
    });
  };
}
