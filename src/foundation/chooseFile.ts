/**
 * Lets the user choose files in the system's dialog. Resolves with an empty list if they cancel. Browsers allow this only right after a
 * tap. The files arrive even if the screen that asked for them was closed meanwhile.
 */
export function chooseFiles(accept: string, multiple = true): Promise<File[]> {
  const field = Object.assign(document.createElement('input'), { type: 'file', accept, multiple, hidden: true });
  // Add the input element to the page, because some browsers would otherwise delete it before the user has chosen a file.
  document.body.append(field);
  return new Promise((done) => {
    const answer = () => {
      field.remove();
      done([...(field.files ?? [])]);
    };
    field.addEventListener('change', answer);
    field.addEventListener('cancel', answer);
    field.click();
  });
}

export const chooseFile = async (accept: string): Promise<File | null> => (await chooseFiles(accept, false))[0] ?? null;

export const PICTURE_FILE_TYPES = 'image/*,.png,.jpg,.jpeg,.webp,.heic,.heif';
