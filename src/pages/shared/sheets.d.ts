/** A test imports the sheets that its page would link. */
declare module "*.css";
