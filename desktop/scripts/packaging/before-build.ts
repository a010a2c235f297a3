// Tells electron-builder that the program brings its packages along. It would ask npm for them otherwise, on Windows
// by an encoded PowerShell command, which an antivirus program may block.
export const beforeBuild = () => false;
