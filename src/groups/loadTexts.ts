import { addTexts, type Namespaces } from '../foundation/texts/catalogs';
import type { groupErrTexts, groupSecurityTexts, groupTexts } from './texts';

declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    group: typeof groupTexts;
    groupErr: typeof groupErrTexts;
    groupSecurity: typeof groupSecurityTexts;
  }
}

export const fetchTexts = async (): Promise<Namespaces> => {
  const [{ groupTexts: group, groupErrTexts: groupErr, groupSecurityTexts: groupSecurity }] = await Promise.all([
    import('./texts'),
    // Also load the code of everything that the user can do in groups, so that the buttons of an open sheet still work after the connection
    // is lost.
    import('./actions/lazyActions'),
  ]);
  return { group, groupErr, groupSecurity };
};

/** Loads the texts about groups. Has to be called before one of them is shown outside of a sheet. */
export const loadTexts = async (): Promise<void> => addTexts(await fetchTexts());
