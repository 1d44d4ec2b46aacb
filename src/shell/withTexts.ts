import type { Feature } from '../foundation/features';
import { addTexts } from '../foundation/texts/catalogs';

/** Loads a part of a feature, such as a sheet, and adds the feature's texts before it is drawn. */
export async function withTexts<T>({ texts }: Feature, load: () => Promise<T>): Promise<T> {
  const [part, own] = await Promise.all([load(), texts?.()]);
  if (own) addTexts(own);
  return part;
}
