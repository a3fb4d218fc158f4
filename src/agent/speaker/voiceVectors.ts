/** Components of a voice vector. */
export const EMBEDDING_DIM = 192;

/** The cosine, over vectors of length 1. */
export function dotProduct(a: Float32Array, b: Float32Array): number {
  const length = Math.min(a.length, b.length);
  let sum = 0;
  for (let at = 0; at < length; at += 1) sum += (a[at] ?? 0) * (b[at] ?? 0);
  return sum;
}

/** The vector at length 1. One without a length or a direction comes back as it is. */
export function toUnitLength(vector: Float32Array): Float32Array {
  const norm = Math.sqrt(dotProduct(vector, vector));
  return norm > 0 && Number.isFinite(norm) ? vector.map((value) => value / norm) : vector;
}
