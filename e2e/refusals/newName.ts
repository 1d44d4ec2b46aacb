let last = '';
/** What the present round makes has this name, and nothing of the one before. It may be a handle, too. */
export const newName = {
  get: () => last,
  choose() {
    last = `it_${Date.now().toString(36)}`;
    return last;
  },
};
