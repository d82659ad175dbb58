interface Picture {
  type: 'png' | 'jpg' | 'gif' | 'bmp';
  width: number;
  height: number;
}

/** Goes by the bytes, not by what the address calls them. Fails on a kind that Word may not show. */
export function readPicture(data: Buffer): Picture {
  const begins = (signature: string) => data.toString('latin1', 0, signature.length) === signature;
  if (begins('\x89PNG')) return { type: 'png', width: data.readUInt32BE(16), height: data.readUInt32BE(20) };
  if (begins('GIF8')) return { type: 'gif', width: data.readUInt16LE(6), height: data.readUInt16LE(8) };
  // Rows that are stored from the top have a negative height.
  if (begins('BM'))
    return { type: 'bmp', width: data.readInt32LE(18), height: Math.abs(data.readInt32LE(22)) };
  if (begins('\xFF\xD8')) return readJpeg(data);
  throw new Error('This kind of picture cannot be embedded.');
}

/** The size stands in the frame header, behind any number of other segments. Fails at the end of the data. */
function readJpeg(data: Buffer): Picture {
  for (let at = 2; ;) {
    const marker = data.readUInt8(at + 1);
    const isFrameHeader = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrameHeader)
      return { type: 'jpg', width: data.readUInt16BE(at + 7), height: data.readUInt16BE(at + 5) };
    at += marker === 0xff ? 1 : 2 + data.readUInt16BE(at + 2);
  }
}
