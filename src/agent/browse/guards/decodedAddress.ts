/** How often to decode. Each site that an address passes through may decode it once more. */
const LAYERS = 4;

/** Returns the address, or a part of it, as it finally reads. Only ASCII characters are decoded. */
export function decodedAddress(address: string): string {
  let text = address;
  for (let layer = 0; layer < LAYERS; layer += 1) {
    text = text.replace(/%([0-7][\da-f])/gi, (_, code: string) =>
      String.fromCharCode(Number.parseInt(code, 16)),
    );
  }
  return text;
}
